#include "patch_growing/blend_rounds.h"

#include "fillet_sections/conic_fit.h"
#include "fillet_sections/section_march.h"
#include "fillet_sections/strip_section.h"
#include "kernels/facets_on_form.h"
#include "kernels/form_measure.h"
#include "math/inertial_frame.h"
#include "mesh_tools/triangle_walk.h"
#include "patch_growing/flat_regions.h"
#include "patch_growing/form_checks.h"
#include "patch_growing/form_of_surface.h"
#include "patch_growing/seed_growths.h"

namespace {

// Of corners from a round on which they lie, by the rounding of their coordinates; shares of its radius.
constexpr double kLeastTolerance = 2e-4, kLargestTolerance = 1e-3;

// One of the surfaces on which the ball rolls.
struct Round {
  CanonicForm form;
  double deepest = 0;  // centre of a triangle below it
};

class BlendCompleter {
 public:
  BlendCompleter(ExpansionRun& run, FilletRegion& blend)
      : m_Run(run),
        m_Mesh(run._Mesh),
        m_Blend(blend),
        m_Grown(blend.triangles),
        m_WayToBall(FindWayToBall(run, blend, run._SeedTriangle)),
        m_Tolerance(std::max(run._CornerError, kLeastTolerance * blend.radius)) {}

  // From the seed on, over what has grown and over whole rounds.
  void Run() {
    const int seed = m_Run._SeedTriangle;
    AddRoundOfAll(seed);
    RollTo(seed);
    m_Whole.Add(seed);
    for (int i = 1; i <= m_Whole.GetSize(); ++i) {
      const int from = m_Whole.GetNumbers()[i];
      for (const int next : VRKTrianglesBeside(m_Mesh, from)) {
        const bool hasGrown = m_Grown.Contains(next);
        if (m_Whole.Contains(next) || (!hasGrown && !(IsSmooth(from, next) && LeadsOn(from, next)))) continue;
        if (RollTo(next, from) && hasGrown) m_Whole.Add(next);
      }
    }
    m_Blend.triangles = m_Whole.GetNumbers();
  }

 private:
  static constexpr double kSameRadius = 0.01, kSameStraight = 0.04;  // as the ball's
  static constexpr int kEnough = 500;                                // triangles for a fit

  // A whole ring tells its torus best: also where it lies on one only nearly, and where the mesh tells no
  // border to the faces beside it.
  void AddRoundOfAll(int seed) {
    const VRKRawCollint sample = GetSample(m_Blend.triangles, kEnough);
    if (const auto form = FitTorusOrBall(sample))
      if (auto round = MakeRound(*form, seed, sample)) Add(*round, seed);
  }

  // Adds the round at a triangle, if there is one. False where the ball does not roll on to there from the
  // triangle beside: where straight rounds end in a mitre, coarse strips near the rim lean little.
  bool RollTo(int triangle, int from = 0) {
    constexpr int kMostFitsInVain = 25;  // rounds of free curves have no tori
    if (!m_IsAsked.Insert(triangle)) return false;
    if (m_NbFitsInVain >= kMostFitsInVain || IsOfFlatFace(m_Run, triangle)) return true;
    auto round = FindRound(triangle);
    if (!round) return true;
    if (from != 0 && !RunsOn(round->form, from, triangle)) return false;
    Add(*round, triangle);
    return true;
  }

  void Add(Round& round, int start) {
    const VRKRawCollint triangles = Spread(round, start);
    for (const int t : triangles) m_IsAsked.Insert(t);
    m_Whole.Add(triangles);
    m_Blend.rounds.push_back(round.form);
  }

  // Whether the ball goes on in about the same direction as on a round known there, if any is.
  bool RunsOn(const CanonicForm& form, int from, int to) const {
    const VRKMathPoint side = m_Mesh.GetVertexPosition(m_Mesh.GetBar(from, to)[0]);
    const VRKMathVector way = GetWayOfBall(form, side);
    bool isKnown = false;
    for (const CanonicForm& known : m_Blend.rounds) {
      if (GetDistanceOfTriangle(m_Run, known, from) > m_Tolerance) continue;
      isKnown = true;
      const VRKMathVector before = GetWayOfBall(known, side);
      if (std::abs(Dot(way, before)) >= std::cos(kSmoothAngle) * way.Norm() * before.Norm()) return true;
    }
    return !isKnown;
  }

  // Whether a side lies at the end of a known round. Those along the way of the ball lead to faces beside it,
  // or to deeper strips of its own.
  bool LeadsOn(int from, int to) const {
    constexpr double kAlong = 0.8;  // cosine
    const auto [a, b] = m_Mesh.GetBar(from, to);
    const VRKMathPoint p = m_Mesh.GetVertexPosition(a);
    const VRKMathVector side = m_Mesh.GetVertexPosition(b) - p;
    return std::ranges::any_of(m_Blend.rounds, [&](const CanonicForm& known) {
      const VRKMathVector way = GetWayOfBall(known, p);
      return GetDistanceOfTriangle(m_Run, known, from) <= m_Tolerance &&
             (std::abs(Dot(side, way)) <= kAlong * side.Norm() * way.Norm() ||
              GetDistanceOfTriangle(m_Run, known, to) <= m_Tolerance);
    });
  }

  // Zero in a corner where it stands still, and may go on anywhere.
  static VRKMathVector GetWayOfBall(const CanonicForm& form, const VRKMathPoint& p) {
    if (const auto* cylinder = std::get_if<CylinderValues>(&form)) return cylinder->axis;
    const auto* torus = std::get_if<TorusValues>(&form);
    return torus ? Cross(torus->axis, p - torus->centre) : VRKMathVector();
  }

  // What showed a round may be small: it is fitted anew to all that lies on it until that is no more.
  VRKRawCollint Spread(Round& round, int start) {
    for (VRKRawCollint triangles;;) {
      VRKRawCollint next = VRKWalkTriangles(m_Mesh, {start}, [&](int t) { return IsOn(round, t); });
      if (next.Size() <= triangles.Size()) return triangles;
      triangles = std::move(next);
      const auto form = Refit(m_Run, round.form, GetVertexPositions(m_Run, GetSample(triangles, kEnough)));
      if (!form || !IsRadiusOfBall(GetRadii(*form).first, kSameRadius)) return triangles;
      round.form = *form;
    }
  }

  std::optional<Round> FindRound(int triangle) {
    const std::optional<CylinderValues>& straight = GetStraightRound(m_Run, triangle);
    // The cells of a coarse ring look like straight rounds, too. Few strips even lie on their cylinders.
    const bool isOnStraight = straight && GetDistanceOfTriangle(m_Run, *straight, triangle) <= m_Tolerance;
    if (isOnStraight && !IsRadiusOfBall(straight->radius, kSameStraight)) return std::nullopt;
    if (!isOnStraight || BendsBeyond(*straight, triangle))
      if (auto bend = FindBend(triangle, straight.has_value(), isOnStraight)) {
        // Some torus holds two rims and a corner of the face beside them: that face lies deeper than the
        // rest.
        bend->triangles.Remove({triangle});
        const auto round = MakeRound(bend->form, triangle, bend->triangles);
        return round && IsOn(*round, triangle) ? round : std::nullopt;
      }
    return isOnStraight ? MakeRound(*straight, triangle, {triangle}) : std::nullopt;
  }

  struct Bend {
    CanonicForm form;
    VRKRawCollint triangles;  // that showed it
  };

  // Through the nearest triangles, the fewer the smaller the torus may be.
  std::optional<Bend> FindBend(int triangle, bool isInStrips, bool isOnStraight) {
    // On a fine mesh a dozen triangles are so small that they lie on many tori and balls.
    const double leastArea = std::pow(0.4 * m_Blend.radius, 2);
    int last = 0;
    for (const int count : {100, 30, 12}) {
      VRKRawCollint near = GrowRound(m_Run, triangle, count, [&](int from, int to) {
        if (!IsSmooth(from, to) || IsOfFlatFace(m_Run, to)) return false;
        const std::optional<CylinderValues>& other = GetStraightRound(m_Run, to);
        return isOnStraight ? other && IsRadiusOfBall(other->radius, kSameStraight) : isInStrips || !other;
      });
      if (std::exchange(last, near.Size()) == near.Size()) continue;
      if (count < 100 && AddUp(m_Run, near).area < leastArea) break;
      // Where less than that runs on smoothly, it is the same from all of its triangles.
      const bool isAll = near.Size() < count && !isInStrips;
      if (!isAll || !m_ShowNoTorus.Contains(triangle))
        if (const auto form = FitTorusOrBall(near)) return Bend{*form, std::move(near)};
      if (isAll)
        for (const int t : near) m_ShowNoTorus.Insert(t);
      m_NbFitsInVain += !isOnStraight;
    }
    return std::nullopt;
  }

  // Whether another straight round of the same radius begins beside the triangle.
  bool BendsBeyond(const CylinderValues& straight, int triangle) {
    constexpr double kSame = 0.001;  // sine
    return std::ranges::any_of(VRKTrianglesBeside(m_Mesh, triangle), [&](int next) {
      if (!IsSmooth(triangle, next)) return false;
      const std::optional<CylinderValues>& other = GetStraightRound(m_Run, next);
      return other && Cross(other->axis, straight.axis).Norm() > kSame &&
             IsRadiusOfBall(other->radius, kSameStraight);
    });
  }

  std::optional<Round> MakeRound(const CanonicForm& form, int triangle, const VRKRawCollint& shown) {
    constexpr double kDeepest = 0.5;  // radii
    if (!IsOnSideOfBall(form, triangle)) return std::nullopt;
    const double ofShown = GetLargestCentreDistance(m_Run, {OrderedNumbers(shown), form});
    return Round{form, std::min(kDeepest * m_Blend.radius, GetDeepestStrip(ofShown))};
  }

  // A ball where three edges meet, and its centre stands still.
  std::optional<CanonicForm> FitTorusOrBall(const VRKRawCollint& triangles) const {
    constexpr int kMostSteps = 200;  // more than corners on a torus need
    std::vector<VRKMathPoint> path;
    for (const SurfacePoint& p : GetPlainSurface(m_Run, triangles))
      path.push_back(p.position + m_WayToBall * p.normal);
    const auto frame = InertialFrame_P(path);
    if (!frame) return std::nullopt;
    const VRKMathVector axis = frame->axes[2];
    const auto ring = VRKPolyP2D_ConicFit2D::Fit(path, {frame->centroid, axis});
    if (!ring) return std::nullopt;
    const std::vector<VRKMathPoint> corners = GetVertexPositions(m_Run, triangles);
    const auto torus =
        FitTorus(FitPoints(corners), {ring->centre, axis, m_Blend.radius, ring->radius}, kMostSteps);
    if (!torus || !IsRadiusOfBall(torus->minor, kSameRadius)) return std::nullopt;
    const CanonicForm form =
        torus->HasRing() ? CanonicForm(*torus) : GetTrueForm(*torus, {.smallestRing = torus->minor});
    return GetLargestDistance(form, corners) <= m_Tolerance && IsShownBy(form, corners) ? std::optional(form)
                                                                                        : std::nullopt;
  }

  // Two rims lie on many tori: so corners have to stand on more than two circles along the tube.
  bool IsShownBy(const CanonicForm& form, std::span<const VRKMathPoint> corners) const {
    constexpr double kApart = 0.01;  // radians
    const auto* torus = std::get_if<TorusValues>(&form);
    if (!torus) return ShowBall(corners, m_Tolerance);
    // A wide tube reaches across the axis, and looks like the outside of a ring there. The ball never does
    // so.
    if (std::ranges::any_of(corners, [&](const VRKMathPoint& p) {
          return Dot(GetWayOfBall(form, p), GetWayOfBall(form, p - torus->minor * GetNormal(form, p))) < 0;
        }))
      return false;
    std::vector<double> turns = GetTurnsRoundTube(*torus, corners);
    std::ranges::sort(turns);
    int nbCircles = 1;
    for (std::size_t i = 1; i < turns.size(); ++i) nbCircles += turns[i] - turns[i - 1] > kApart;
    return nbCircles > 2;
  }

  // A face beside the blend may have its corners on the rim. Then it's flat, or its triangles lie farther
  // below the round. Slivers lean too much to be told by their normals.
  bool IsOn(const Round& round, int triangle) {
    return GetDistanceOfTriangle(m_Run, round.form, triangle) <= m_Tolerance &&
           GetDistance(round.form, VRKFacetCentroid(m_Mesh.GetTrianglePositions(triangle))) <=
               round.deepest &&
           !IsOfFlatFace(m_Run, triangle);
  }

  bool IsOnSideOfBall(const CanonicForm& form, int triangle) const {
    const VRKMathPoint middle = VRKFacetCentroid(m_Mesh.GetTrianglePositions(triangle));
    return Dot(GetNormal(form, middle), m_Run._GeoUtil.GetTriangleNormal(triangle)) * m_WayToBall < 0;
  }

  bool IsRadiusOfBall(double radius, double share) const {
    return std::abs(radius - m_Blend.radius) <= share * m_Blend.radius;
  }

  bool IsSmooth(int from, int to) const {
    return m_Run._GeoUtil.GetTriangleNormal(from).GetAngleTo(m_Run._GeoUtil.GetTriangleNormal(to)) <
           kSmoothAngle;
  }

  ExpansionRun& m_Run;
  const VRKIPolyMesh& m_Mesh;
  FilletRegion& m_Blend;
  const OrderedNumbers m_Grown;
  OrderedNumbers m_Whole;
  const double m_WayToBall, m_Tolerance;
  VRKNumberSet m_IsAsked, m_ShowNoTorus;
  int m_NbFitsInVain = 0;
};

}  // namespace

const std::optional<CylinderValues>& GetStraightRound(ExpansionRun& run, int triangle) {
  if (const auto* known = run._StraightRounds.Find(triangle)) return *known;
  const auto round = FindRoundOfStrips(run._Mesh, triangle);
  if (!round) return run._StraightRounds.Add({&triangle, 1}, std::nullopt);
  const SectionOnVertex& section = round->section;
  return run._StraightRounds.Add(
      {&*round->triangles.begin(), static_cast<std::size_t>(round->triangles.Size())},
      round->isStraight ? std::optional(CylinderValues{section._Center, section._Axis, section._Radius})
                        : std::nullopt);
}

bool IsOfFlatFace(ExpansionRun& run, int triangle) {
  constexpr int kMostInStrip = 2;
  return GetFlatRegion(run, triangle).triangles.Size() > kMostInStrip;
}

double GetHeight(const ExpansionRun& run, const SectionOnVertex& section) {
  return Dot(section._Center - run._Mesh.GetVertexPosition(section._Vertex),
             run._GeoUtil.GetVertexNormal(section._Vertex));
}

// Farther away, rounds that the growth has taken may bend the other way.
double FindWayToBall(const ExpansionRun& run, const FilletRegion& blend, int seed) {
  constexpr double kSameRadius = 0.04;
  const std::array<int, 3> corners = run._Mesh.GetTriangle(seed);
  double atSeed = 0, all = 0;
  for (const SectionOnVertex& section : blend.sections) {
    if (section._Vertex == 0) continue;
    const double height = GetHeight(run, section);
    all += height;
    if (std::abs(section._Radius - blend.radius) <= kSameRadius * blend.radius &&
        std::ranges::find(corners, section._Vertex) != corners.end())
      atSeed += height;
  }
  return std::copysign(blend.radius, atSeed != 0 ? atSeed : all);
}

bool ShowsRounds(const ExpansionRun& run, double radius) {
  return run._CornerError <= kLargestTolerance * radius;
}

void CompleteBlend(ExpansionRun& run, FilletRegion& blend) {
  if (ShowsRounds(run, blend.radius)) BlendCompleter(run, blend).Run();
}
