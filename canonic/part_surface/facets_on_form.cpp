/*
 * Judges whether points and triangles really show a curved form, or just a fold, flat faces or a
 * few lines that such a form would fit by chance. Several tests turn points or normals into angles
 * round the form's axis. Turns then orders these from the end of their widest gap, so that an arc
 * across the seam at half a turn stays one run, and counts them by steps relative to its whole
 * length. Others measure how far a triangle's normal leans from the form's normals at its corners,
 * or how deep a triangle runs inside the form.
 */
#include "part_surface/facets_on_form.h"

#include <algorithm>

#include "kernels/folded_angle.h"
#include "math/plane.h"
#include "mesh/facet_geometry.h"
#include "mesh_tools/triangle_walk.h"
#include "system/number_set.h"

namespace {

constexpr double kApart = 0.1;   // of the whole turn; what lies closer is noise or the width of a sliver
constexpr double kFlat = 0.001;  // radians, by which triangles of one flat face may turn

// Turns round an axis, in radians, as they follow each other from the end of the widest gap between them.
class Turns {
 public:
  explicit Turns(std::vector<double> turns) : m_Turns(std::move(turns)) {
    if (m_Turns.empty()) return;
    std::ranges::sort(m_Turns);
    std::size_t first = 0;
    // The gap that leads from the last turn over the seam to the first competes with the others;
    // if it is the widest, nothing has to move.
    double widest = m_Turns.front() + 2 * VRKPI - m_Turns.back();
    for (std::size_t i = 1; i < m_Turns.size(); ++i)
      if (const double gap = m_Turns[i] - m_Turns[i - 1]; gap > widest) {
        widest = gap;
        first = i;
      }
    // What lies before the gap follows after a full turn: -3.1, 3.0 and 3.1 become 3.0, 3.1 and
    // 3.18, a whole of 0.18 instead of 6.2.
    for (std::size_t i = 0; i < first; ++i) m_Turns[i] += 2 * VRKPI;
    std::ranges::rotate(m_Turns, m_Turns.begin() + static_cast<std::ptrdiff_t>(first));
  }

  const std::vector<double>& Get() const { return m_Turns; }
  double GetWhole() const { return m_Turns.empty() ? 0 : m_Turns.back() - m_Turns.front(); }
  double GetApart() const { return std::max(kApart * GetWhole(), kFlat); }
  double GetWidestStep() const {
    double widest = 0;
    for (std::size_t i = 1; i < m_Turns.size(); ++i) widest = std::max(widest, m_Turns[i] - m_Turns[i - 1]);
    return widest;
  }
  // Each turn is compared with the last one counted, not with its neighbour, so that a dense run
  // still counts on: 0, 0.06, 0.12 and 1 have a limit of 0.1 and count as three.
  int CountApart() const {
    int count = 0;
    double last = -VRKMathInfinite;
    for (const double turn : m_Turns)
      if (turn - last > GetApart()) {
        last = turn;
        ++count;
      }
    return count;
  }
  // From the nearer end to a turn beyond it; 0 between them.
  double GetWayBeyond(double turn) const {
    // Needs at least one turn. Measured from the middle, the remainder picks the nearer way round:
    // for turns from 0 to 1, a turn of 1.5 is 1 from the middle and so 0.5 beyond the end.
    const double middle = m_Turns.front() + GetWhole() / 2;
    return std::max(0.0, std::abs(std::remainder(turn - middle, 2 * VRKPI)) - GetWhole() / 2);
  }

 private:
  std::vector<double> m_Turns;
};

// Of directions round the axis of a form, radians.
class TurnRoundAxis {
 public:
  explicit TurnRoundAxis(const CanonicForm& form) : m_Across(GetPoint(form), GetAxis(form)) {}
  // Zero is wherever the plane's first direction points, so only differences between turns of the
  // same form mean anything.
  double operator()(const VRKMathVector& v) const {
    return std::atan2(Dot(v, m_Across.GetSecondDirection()), Dot(v, m_Across.GetFirstDirection()));
  }

 private:
  const VRKMathPlane m_Across;
};

Turns GetTurns(const CanonicForm& form, std::span<const VRKMathPoint> points) {
  const TurnRoundAxis getTurn(form);
  std::vector<double> turns;
  // Close to the tip of a cone a tiny shift of the point swings its direction to any side, which
  // would spoil the gaps.
  for (const VRKMathPoint& p : points)
    if (!IsAtTip(form, p)) turns.push_back(getTurn(p - GetPoint(form)));
  return Turns(std::move(turns));
}

// Degrees between a triangle's normal and the form's at a corner. Those of a flat cone hardly differ from its
// axis, whatever side they are on: there the turn round it tells.
double GetLean(const CanonicForm& form, const VRKMathVector& normal, const VRKMathPoint& corner) {
  const VRKMathVector ofForm = GetNormal(form, corner);
  const double lean = FoldedAngle(normal, ofForm);
  if (!Is<TruncatedCone>(form)) return lean;
  const VRKMathVector axis = GetAxis(form);
  return std::max(lean, FoldedAngle(Cross(axis, normal), Cross(axis, ofForm)));
}

// Over its corners, less what a triangle turns when they are as far off the form as these.
double GetMeanLean(const CanonicForm& form, const std::array<VRKMathPoint, 3>& corners,
                   const VRKMathVector& normal) {
  double sum = 0, farthest = 0;
  int count = 0;
  for (const VRKMathPoint& p : corners) {
    // Corners at the tip count here although their lean is skipped below, as they tilt the
    // triangle just the same.
    farthest = std::max(farthest, GetDistance(form, p));
    if (IsAtTip(form, p)) continue;
    sum += GetLean(form, normal, p);
    ++count;
  }
  // The worst case is one corner off across the smallest height: 0.01 on a height of 1 excuses
  // 0.57 degrees. The result may therefore be negative.
  const double tilt = std::atan2(farthest, VRKFacetSmallestHeight(corners)) * VRKRadianToDegree;
  return count > 0 ? sum / count - tilt : 0;
}

}  // namespace

// Needs at least one turn, and fewest above 0. More steps than fewest are proof enough, fewer are
// none; exactly as many must be nearly even. With fewest 2, the turns 0, 0.5 and 1 pass, while 0,
// 0.3 and 1 fail, as 0.7 is more than 1.2 times 0.3.
bool ShowRound(std::vector<double> turns, std::size_t fewest) {
  constexpr double kSameRow = 0.05;  // of the whole turn
  constexpr double kEqual = 1.2;     // largest step per smallest
  std::sort(turns.begin(), turns.end());
  std::vector<double> steps;
  double last = turns[0];
  for (const double turn : turns) {
    if (turn - last <= kSameRow * (turns.back() - turns[0])) continue;
    steps.push_back(turn - last);
    last = turn;
  }
  if (steps.size() != fewest) return steps.size() > fewest;
  const auto [least, most] = std::minmax_element(steps.begin(), steps.end());
  return *most <= kEqual * *least;
}

std::vector<double> GetTurnsRoundTube(const TorusValues& torus, std::span<const VRKMathPoint> points) {
  std::vector<double> turns;
  for (const VRKMathPoint& p : points) {
    const double height = Dot(p - torus.centre, torus.axis);
    // Zero is on the outside of the ring, half a turn is on the side of the hole.
    const double turn = std::atan2(height, GetDistanceFromAxis(torus, p) - torus.major);
    // Brought within half a turn of the first, so that one row is not torn apart at the seam:
    // after 3.1, a turn of -3.1 becomes 3.18.
    turns.push_back(turns.empty() ? turn : turns[0] + std::remainder(turn - turns[0], 2 * VRKPI));
  }
  return turns;
}

// Three steps take four rows along the tube; just four must be evenly spaced.
bool ShowRoundTube(const TorusValues& torus, std::span<const VRKMathPoint> points) {
  return !points.empty() && ShowRound(GetTurnsRoundTube(torus, points), 3);
}

// Two parallel rings of corners lie on a cone or cylinder as well as on a ball, so points that all
// fit in two parallel planes prove nothing.
bool ShowBall(std::span<const VRKMathPoint> points, double tolerance) {
  // Of any five points in two planes, three are in one of them. Those far apart tell it best.
  constexpr std::size_t kEnough = 5;
  std::vector<VRKMathPoint> apart;
  // Starts with the first point, for which all are equally far, then adds the point farthest from
  // those already chosen.
  while (apart.size() < std::min(kEnough, points.size()))
    apart.push_back(*std::ranges::max_element(points, {}, [&](const VRKMathPoint& p) {
      double nearest = VRKMathInfinite;
      for (const VRKMathPoint& q : apart) nearest = std::min(nearest, p.SquareDistanceTo(q));
      return nearest;
    }));
  const auto areInTwoPlanes = [&](const VRKMathPoint& origin, const VRKMathVector& normal) {
    std::optional<double> other;  // height of the second plane
    return std::ranges::all_of(points, [&](const VRKMathPoint& p) {
      const double height = Dot(p - origin, normal);
      if (std::abs(height) <= tolerance) return true;
      if (!other) other = height;
      // Twice the tolerance, because the point that set the second height may be off its plane as
      // well as this one.
      return std::abs(height - *other) <= 2 * tolerance;
    });
  };
  for (std::size_t i = 0; i < apart.size(); ++i)
    for (std::size_t j = i + 1; j < apart.size(); ++j)
      for (std::size_t k = j + 1; k < apart.size(); ++k)
        if (areInTwoPlanes(apart[i], Cross(apart[j] - apart[i], apart[k] - apart[i]).Normalized()))
          return false;
  // Fewer than five points never show a ball.
  return apart.size() == kEnough;
}

bool IsFlatBetween(double depth, std::span<double> others, double exact) {
  // A single neighbour cannot show an even pattern, so its bound is applied twice instead.
  if (others.size() == 1) return depth > GetDeepestStrip(GetDeepestStrip(others[0]), exact);
  // This reorders the caller's own depths.
  std::ranges::sort(others);
  return AreEven(others.size(), [&](std::size_t rank) { return others[rank]; }) &&
         depth > GetDeepestStrip(others.back(), exact);
}

double GetTurnOfChord(const CanonicForm& form, const std::array<VRKMathPoint, 3>& corners) {
  constexpr double kDepth = 0.3;  // per length and turn; it is two ninths where two sides turn alike
  double turn = 0, length = 0;
  for (int i = 0; i < 3; ++i) {
    const VRKMathPoint &p = corners[i], &q = corners[(i + 1) % 3];
    turn = std::max(turn, GetNormal(form, p).GetAngleTo(GetNormal(form, q)));
    length = std::max(length, p.DistanceTo(q));
  }
  const double depth = std::abs(GetHeight(form, VRKFacetCentroid(corners)));
  // Corners with like normals round a centre far from the form are no chord of it: three on the
  // top circle of a torus span its hole with a turn of 0. Infinity makes them fail any upper
  // limit.
  return depth <= kDepth * length * turn ? turn : VRKMathInfinite;
}

double GetLargestLean(const CanonicForm& form, const std::array<VRKMathPoint, 3>& corners,
                      const VRKMathVector& normal) {
  double largest = 0;
  for (const VRKMathPoint& p : corners) {
    // A cone has no single normal at its tip, so the one beside the triangle's centre is used.
    const VRKMathPoint place = IsAtTip(form, p) ? VRKFacetCentroid(corners) : p;
    largest = std::max(largest, FoldedAngle(normal, GetNormal(form, place)));
  }
  return largest;
}

bool IsAtTip(const CanonicForm& form, const VRKMathPoint& p) {
  constexpr double kBeside = 0.05;  // of the largest radius
  return Is<TruncatedCone>(form) && GetDistanceFromAxis(form, p) <= kBeside * GetLargestRadius(form);
}

// Takes the first normal and the one farthest from it as the two sides of a possible fold; a third
// must stand clear of both by a tenth of their distance. Triangles without a normal are left out,
// and fewer than three others are not enough.
bool FaceThreeDirections(const VRKIPolyMesh& mesh, const VRKRawCollint& triangles) {
  std::vector<VRKMathVector> normals;
  for (const int t : triangles)
    if (const VRKMathVector normal = VRKFacetNormal(mesh.GetTrianglePositions(t)); normal != VRKMathVector{})
      normals.push_back(normal);
  if (normals.size() < 3) return false;
  const auto getLean = [](const VRKMathVector& a, const VRKMathVector& b) { return (a - b).Norm(); };
  const VRKMathVector first = normals.front();
  const VRKMathVector last =
      *std::ranges::max_element(normals, {}, [&](const VRKMathVector& n) { return getLean(n, first); });
  const double apart = std::max(kApart * getLean(first, last), kFlat);
  return std::ranges::any_of(
      normals, [&](const VRKMathVector& n) { return std::min(getLean(n, first), getLean(n, last)) > apart; });
}

// Three parallel lines that are not in one plane always lie on some cylinder; only a fourth
// confirms it. Other forms are not tested here.
bool StandOnFourLines(const CanonicForm& form, std::span<const VRKMathPoint> points) {
  if (!Is<CylinderValues>(form) && !Is<TruncatedCone>(form)) return true;
  return GetTurns(form, points).CountApart() >= 4;
}

// The widest gap is where the turns begin and end, so it is left out: 0, 10 and 30 degrees give
// 20, not the 330 back to the start.
double GetWidestStep(const CanonicForm& form, std::span<const VRKMathPoint> points) {
  return GetTurns(form, points).GetWidestStep() * VRKRadianToDegree;
}

bool IsMoreThanFold(const VRKIPolyMesh& mesh, const VRKRawCollint& triangles, const CanonicForm& form) {
  constexpr int kDirections = 3, kLines = 4;
  constexpr double kAsMuch = 1.1;
  if (IsNothing(form) || Is<PlaneValues>(form)) return true;
  if (!Is<CylinderValues>(form) && !Is<TruncatedCone>(form)) return FaceThreeDirections(mesh, triangles);
  const TurnRoundAxis getTurn(form);
  std::vector<double> ofNormals, ofCorners;
  for (const int t : triangles) {
    const std::array<VRKMathPoint, 3> corners = mesh.GetTrianglePositions(t);
    if (const VRKMathVector normal = VRKFacetNormal(corners); normal != VRKMathVector{})
      ofNormals.push_back(getTurn(normal));
    for (const VRKMathPoint& p : corners)
      if (!IsAtTip(form, p)) ofCorners.push_back(getTurn(p - GetPoint(form)));
  }
  const Turns directions(std::move(ofNormals)), lines(std::move(ofCorners));
  const int nbLines = lines.CountApart();
  // Three lines must show two steps, four or more must show three; where just so many are found,
  // they have to be even.
  if (directions.Get().empty() || nbLines < 3 || !ShowRound(lines.Get(), std::min(nbLines, kLines) - 1))
    return false;
  // From here on the triangles alone are not enough, as with two facets on three lines, and those
  // beside them must carry the round on.
  if (directions.CountApart() >= kDirections && nbLines >= kLines) return true;

  const VRKNumberSet isInside(triangles);
  const auto goesOn = [&](int t, int side) {
    const std::array<VRKMathPoint, 3> corners = mesh.GetTrianglePositions(t);
    const VRKMathPoint &a = corners[side], &b = corners[(side + 1) % 3];
    const VRKMathVector round = Cross(GetAxis(form), GetNormal(form, Lerp(a, b, 0.5))).Normalized();
    // Only sides within 30 degrees of the direction across the round lead to the next facet.
    if (std::abs(Dot(b - a, round)) > a.DistanceTo(b) / 2) return false;  // no side, but an end
    const VRKMathVector ownNormal = VRKFacetNormal(corners);
    if (ownNormal == VRKMathVector{}) return false;
    return std::ranges::any_of(VRKTrianglesBeside(mesh, t, side), [&](int next) {
      const VRKMathVector normal = VRKFacetNormal(mesh.GetTrianglePositions(next));
      if (isInside.Contains(next) || normal == VRKMathVector{}) return false;
      const double turn = getTurn(normal), beyond = directions.GetWayBeyond(turn);
      // The neighbour must turn past the known directions, but by no more than a usual step. With
      // directions 0 and 0.3, one at 0.6 beside the facet at 0.3 goes on; one at 1.57 is a sharp
      // edge. A single direction has a whole of 0, so nothing can continue it.
      return beyond > directions.GetApart() &&
             std::abs(std::remainder(turn - getTurn(ownNormal), 2 * VRKPI)) <=
                 kAsMuch * directions.GetWhole();
    });
  };
  return std::ranges::any_of(triangles, [&](int t) { return goesOn(t, 0) || goesOn(t, 1) || goesOn(t, 2); });
}

bool LeansWithForm(const VRKIPolyMesh& mesh, const VRKRawCollint& triangles, const CanonicForm& form,
                   double most) {
  constexpr double kMuch = 0.75;  // of the area
  double whole = 0, leaning = 0;
  for (const int t : triangles) {
    const std::array<VRKMathPoint, 3> corners = mesh.GetTrianglePositions(t);
    double area = 0;
    const VRKMathVector normal = VRKFacetNormal(corners, &area);
    whole += area;
    if (GetMeanLean(form, corners, normal) <= most) leaning += area;
  }
  // Weighed by area, so that many slivers cannot outvote a few large facets. An empty list passes.
  return leaning >= kMuch * whole;
}
