#include "growth_of_rounds/blend_check.h"

#include "fillet_sections/radius_filter.h"
#include "fillet_sections/section_march.h"
#include "growth/form_checks.h"
#include "growth_of_rounds/blend_section.h"
#include "growth_of_rounds/rolling_ball.h"
#include "kernels/canonic_form.h"
#include "kernels/form_measure.h"
#include "kernels/median.h"
#include "mesh_tools/plane_section.h"
#include "mesh_tools/triangle_walk.h"
#include "part_surface/exactness.h"

namespace {

using Wire = VRKPolyPlaneMeshIntersector::Wire;

// Where a line passes a point: between point `place` and the next one.
struct Passage {
  const Wire* wire = nullptr;
  std::size_t place = 0;
};
Passage FindPassage(const std::vector<Wire>& wires, const VRKMathPoint& p) {
  Passage nearest;
  double smallest = VRKMathInfinite;
  for (const Wire& wire : wires)
    for (std::size_t i = 0; i + (wire.closed ? 0 : 1) < wire.points.size(); ++i) {
      const VRKMathPoint& next = wire.points[(i + 1) % wire.points.size()].position;
      const double distance = p.DistanceTo(ProjectOnSegment(p, wire.points[i].position, next));
      if (distance >= smallest) continue;
      smallest = distance;
      nearest = {&wire, i};
    }
  return nearest;
}

// The line in which the plane of a section cuts the surface, on both sides of the seed.
class Outline {
 public:
  Outline(const Wire& wire, std::size_t place, const CylinderValues& ball, double tolerance)
      : m_Wire(wire),
        m_Size(static_cast<std::ptrdiff_t>(wire.points.size())),
        m_Place(static_cast<std::ptrdiff_t>(place)),
        m_Ball(ball),
        m_Tolerance(tolerance),
        m_Onward(FollowBall(1)),
        m_Back(FollowBall(-1)) {}

  // As far as it lies on the ball. Tangent faces stay within the tolerance for a while.
  double GetTurn() const {
    const double inSeed = GetWayFromCentre(m_Place).GetAngleTo(GetWayFromCentre(m_Place + 1)),
                 beyond = std::acos(m_Ball.radius / (m_Ball.radius + m_Tolerance));
    return std::min(m_Onward.turn + m_Back.turn - inSeed, 2 * VRKPI) - 2 * beyond;
  }

  bool TurnsOnBeyondBall() const { return TurnsOn(m_Onward.end, 1) || TurnsOn(m_Back.end, -1); }

 private:
  struct Stretch {
    double turn = 0;
    std::ptrdiff_t end = 0;  // the first point off the ball
  };

  bool Has(std::ptrdiff_t i) const { return m_Wire.closed || (i >= 0 && i < m_Size); }
  const VRKMathPoint& GetPoint(std::ptrdiff_t i) const {
    return m_Wire.points[static_cast<std::size_t>((i % m_Size + m_Size) % m_Size)].position;
  }
  VRKMathVector GetWayFromCentre(std::ptrdiff_t i) const { return GetPoint(i) - m_Ball.point; }

  // Both ways begin with the segment in the seed.
  Stretch FollowBall(std::ptrdiff_t step) const {
    Stretch stretch{0, step > 0 ? m_Place : m_Place + 1};
    std::optional<VRKMathVector> last;
    for (std::ptrdiff_t count = 0; count <= m_Size && Has(stretch.end); ++count, stretch.end += step) {
      const VRKMathVector way = GetWayFromCentre(stretch.end);
      if (std::abs(way.Norm() - m_Ball.radius) > m_Tolerance) break;
      if (last) stretch.turn += last->GetAngleTo(way);
      last = way;
    }
    return stretch;
  }

  // Beside a blend lies an edge, or a face that is much flatter.
  bool TurnsOn(std::ptrdiff_t from, std::ptrdiff_t step) const {
    constexpr double kStretch = 0.5;  // in radii
    constexpr double kMuch = 0.5;     // of the ball's own turn
    const auto getSense = [&](const VRKMathVector& a, const VRKMathVector& b) {
      return Dot(Cross(a, b), m_Ball.axis) > 0 ? 1 : -1;
    };
    const int ofBall = getSense(GetWayFromCentre(from - step), GetPoint(from) - GetPoint(from - step));
    double turn = 0, length = 0;
    std::ptrdiff_t i = from;
    for (std::ptrdiff_t count = 0; count <= m_Size && Has(i) && Has(i + step); ++count, i += step) {
      const VRKMathVector before = GetPoint(i) - GetPoint(i - step), after = GetPoint(i + step) - GetPoint(i);
      const double angle = before.GetAngleTo(after);
      length += before.Norm();
      if (length > kStretch * m_Ball.radius || angle > kSmoothAngle) break;
      turn += ofBall * getSense(before, after) * angle;
    }
    return turn > kMuch * kStretch;
  }

  const Wire& m_Wire;
  const std::ptrdiff_t m_Size, m_Place;  // the segment in the seed begins there
  const CylinderValues m_Ball;           // moved along the section's axis
  const double m_Tolerance;
  const Stretch m_Onward, m_Back;
};

// Those cut at the corners of the seed's triangle; else the nearest one.
std::vector<SectionOnVertex> FindSectionsAtSeed(const ExpansionRun& run, const FilletRegion& blend) {
  std::vector<SectionOnVertex> sections;
  for (const int v : run._Mesh.GetTriangle(run._SeedTriangle))
    std::ranges::copy_if(blend.sections, std::back_inserter(sections),
                         [&](const SectionOnVertex& section) { return section._Vertex == v; });
  if (!sections.empty()) return sections;
  const VRKMathPoint seed = VRKFacetCentroid(run._Mesh.GetTrianglePositions(run._SeedTriangle));
  return {*std::ranges::min_element(
      blend.sections, {}, [&](const SectionOnVertex& s) { return s._Center.SquareDistanceTo(seed); })};
}

bool HaveOneRadius(std::span<const SectionOnVertex> sections) {
  constexpr double kLargestRatio = 1.5;
  const auto [smallest, largest] = std::ranges::minmax(GetRadii(sections));
  return largest <= kLargestRatio * smallest;
}

}  // namespace

bool HasExactSections(const FilletRegion& blend) {
  constexpr double kMostOff = 0.0015;  // of the radius
  std::vector<double> errors;
  for (const SectionOnVertex& section : blend.sections) errors.push_back(section._FitError);
  return GetMedian(errors) <= kMostOff * blend.radius;
}

bool IsBlendAtSeed(const ExpansionRun& run, const FilletRegion& blend) {
  if (blend.sections.empty()) return true;
  const std::array<VRKMathPoint, 3> corners = run._Mesh.GetTrianglePositions(run._SeedTriangle);
  const VRKMathPoint seed = VRKFacetCentroid(corners);
  const std::vector<SectionOnVertex> sections = FindSectionsAtSeed(run, blend);
  CylinderValues ball;
  double smallestMiss = VRKMathInfinite, largestMiss = 0;
  for (const SectionOnVertex& section : sections) {
    const VRKMathPoint centre = section._Center + Dot(seed - section._Center, section._Axis) * section._Axis;
    const CylinderValues own{centre, section._Axis, blend.radius};
    const double miss = GetLargestDistance(own, corners);
    largestMiss = std::max(largestMiss, miss);
    if (miss >= smallestMiss) continue;
    smallestMiss = miss;
    ball = own;
  }
  // Sections of coarse triangles lean, and miss them a little. The corners of a flat face may stand on the
  // rims of blends round it.
  const bool isExact = !run.IsOfScan() && !run.IsNoisy();
  if (isExact && (largestMiss > blend.radius || !HaveOneRadius(sections) || !HasExactSections(blend)))
    return false;

  const std::vector<Wire> wires =
      VRKPolyPlaneMeshIntersector().Intersect(VRKMathPlane(seed, ball.axis), run._Mesh);
  const auto [wire, place] = FindPassage(wires, seed);
  if (!wire) return true;
  constexpr double kOnBall = 0.01, kOnBallOfPart = 0.05;  // of the radius
  const double tolerance = isExact ? kOnBallOfPart * blend.radius + largestMiss
                                   : std::max(kOnBall * blend.radius, 2 * run._DigitTol);
  const Outline outline(*wire, place, ball, tolerance);
  // Where sections lean and the line hardly follows the ball, what lies beyond tells nothing.
  constexpr double kLeastTurn = 0.08, kUpright = 0.01;  // radians; of the radius
  const double turn = outline.GetTurn();
  // The flat end of a ball has sections of its radius, too, which hardly turn.
  constexpr double kMostOfOwn = 2;  // turns of the blend
  if (isExact && turn > kMostOfOwn * GetLargestTurn(blend)) return false;
  const bool isSure = turn > kLeastTurn || largestMiss < kUpright * blend.radius;
  // Where the triangle lies exactly on the ball, another round may follow; or where it lies on a known round
  // that turns far. A narrow flat between two rounds lies on a wider one with their nearest strips, which
  // turns less.
  constexpr double kFar = 50 / VRKRadianToDegree;  // a quarter of a turn measures little more
  const bool isOnRound = turn > kFar && !blend.rounds.GetAt(run._SeedTriangle).empty();
  const bool mayEnd =
      largestMiss <= kExactOfRadius * blend.radius || isOnRound || !isSure || !outline.TurnsOnBeyondBall();
  return turn < VRKPI && (!isExact || mayEnd);
}

// On a thin plate the sharp ends of a straight round are far longer than its sides: they count by how far
// they run along it.
bool RunsOnSmoothly(const ExpansionRun& run, const VRKRawCollint& blend) {
  constexpr double kLeastShare = 0.2;  // of the border's length
  const VRKMathVector direction = FindStraightDirection(GetPlainSurface(run, blend));
  const OrderedNumbers region(blend);
  double smooth = 0, sharp = 0;
  for (const int t : region)
    for (const int neighbour : VRKTrianglesBeside(run._Mesh, t)) {
      if (region.Contains(neighbour)) continue;
      const auto [a, b] = run._Mesh.GetBar(t, neighbour);
      const VRKMathVector side = run._Mesh.GetVertexPosition(b) - run._Mesh.GetVertexPosition(a);
      if (IsSmooth(run, t, neighbour))
        smooth += side.Norm();
      else
        sharp += direction == VRKMathVector{} ? side.Norm() : std::abs(Dot(side, direction));
    }
  return smooth > 0 && smooth >= kLeastShare * (smooth + sharp);
}
