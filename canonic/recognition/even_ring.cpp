#include "recognition/even_ring.h"

#include <algorithm>

#include "math/circle.h"
#include "recognition/curve_corners.h"

namespace {

// Whether corners on a circle stand evenly round it in their order, always ahead.
bool StandEvenly(std::span<const VRKMathPoint> corners, const CylinderValues& circle) {
  constexpr double kAlike = 1.02;  // longest side per shortest
  double shortest = VRKMathInfinite, longest = 0;
  for (std::size_t i = 0; i < corners.size(); ++i) {
    const VRKMathPoint &from = corners[i], &to = corners[(i + 1) % corners.size()];
    if (!(Dot(Cross(to - circle.point, from - circle.point), circle.axis) > 0)) return false;
    const double side = from.DistanceTo(to);
    shortest = std::min(shortest, side);
    longest = std::max(longest, side);
  }
  return longest <= kAlike * shortest;
}

std::optional<CylinderValues> FindCircleOfRing(std::span<const VRKMathPoint> corners, double tolerance) {
  constexpr std::size_t kFewest = 12;
  if (corners.size() < kFewest) return std::nullopt;
  const auto found = VRKMathSetOfPointsND::FindCircle(corners, tolerance);
  if (!found) return std::nullopt;
  CylinderValues circle{found->centre, Cross(found->direction1, found->direction2), found->radius};
  if (Dot(Cross(corners[1] - circle.point, corners[0] - circle.point), circle.axis) < 0)
    circle.axis = -circle.axis;
  if (!StandEvenly(corners, circle)) return std::nullopt;
  return circle;
}

// Whether a closed outline runs once round near the circle that its box tells. Others can take long to divide
// into their corners. Rings of twelve are off that circle by 0.036 radii at most. NaN is never near it.
bool RunsOnceRound(const VRKIPolyCurve& curve, const VRKMathBox& box, double radius) {
  constexpr double kFarthest = 0.1, kLongest = 3 * VRKPI;  // radii; one and a half times round
  const VRKMathPoint centre = Lerp(box.GetLowLimit(), box.GetHighLimit(), 0.5);
  double length = 0;
  VRKMathPoint before = curve.GetVertexPosition(curve.GetLastVertex());
  for (const int vertex : curve.GetVertexIterator()) {
    const VRKMathPoint p = curve.GetVertexPosition(vertex);
    if (!(std::abs(p.DistanceTo(centre) - radius) <= kFarthest * radius)) return false;
    length += p.DistanceTo(before);
    before = p;
  }
  return length < kLongest * radius;
}

}  // namespace

std::optional<CylinderValues> FindEvenRing(const VRKIPolyCurve& curve, double farthest) {
  constexpr double kOnCircle = 0.001;  // radii
  const VRKMathBox box = curve.GetBoundingBox();
  const double radius = box.GetDiagonal() / std::sqrt(8);  // of a circle in this box, however it is turned
  if (!RunsOnceRound(curve, box, radius)) return std::nullopt;
  const double tolerance = kOnCircle * radius;
  const VRKMathPoint first = curve.GetVertexPosition(curve.GetFirstVertex());
  if (!curve.IsClosed() && first.DistanceTo(curve.GetVertexPosition(curve.GetLastVertex())) > tolerance)
    return std::nullopt;
  VRKIPolyCurve outline = curve;
  outline.SetClosed(true);
  // Few digits put vertices off the chords on which they lie, by less than the corners of coarse rings rise.
  // Those of fine rings rise less than the tolerance.
  for (const double straight : {tolerance, 0.0}) {
    std::vector<VRKMathPoint> corners;
    for (const int vertex : FindCornersOfCurve(outline, straight))
      corners.push_back(curve.GetVertexPosition(vertex));
    if (const auto circle = FindCircleOfRing(corners, std::min(tolerance, farthest))) return circle;
  }
  return std::nullopt;
}
