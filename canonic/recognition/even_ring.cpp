#include "recognition/even_ring.h"

#include <algorithm>

#include "math/circle.h"
#include "recognition/curve_corners.h"

namespace {

// Whether corners on a circle stand evenly round it in their order: always ahead, and once round.
bool StandEvenly(std::span<const VRKMathPoint> corners, const CylinderValues& circle) {
  constexpr double kAlike = 1.02;  // longest side per shortest
  double shortest = VRKMathInfinite, longest = 0, length = 0;
  for (std::size_t i = 0; i < corners.size(); ++i) {
    const VRKMathPoint &from = corners[i], &to = corners[(i + 1) % corners.size()];
    if (!(Dot(Cross(to - circle.point, from - circle.point), circle.axis) > 0)) return false;
    const double side = from.DistanceTo(to);
    shortest = std::min(shortest, side);
    longest = std::max(longest, side);
    length += side;
  }
  return longest <= kAlike * shortest && length < 3 * VRKPI * circle.radius;  // one and a half times round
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

}  // namespace

std::optional<CylinderValues> FindEvenRing(const VRKIPolyCurve& curve, double farthest) {
  constexpr double kOnCircle = 0.001;  // radii
  // The box round a circle has this diagonal however it is turned.
  const double tolerance = kOnCircle * curve.GetBoundingBox().GetDiagonal() / std::sqrt(8);
  const VRKMathPoint first = curve.GetVertexPosition(curve.GetFirstVertex());
  if (!curve.IsClosed() && first.DistanceTo(curve.GetVertexPosition(curve.GetLastVertex())) > tolerance)
    return std::nullopt;
  VRKIPolyCurve outline = curve;
  outline.SetClosed(true);
  // Few digits put vertices off the chords on which they lie, by more than the corners of fine rings rise.
  for (const double straight : {0.0, tolerance}) {
    std::vector<VRKMathPoint> corners;
    for (const int vertex : FindCornersOfCurve(outline, straight))
      corners.push_back(curve.GetVertexPosition(vertex));
    if (const auto circle = FindCircleOfRing(corners, std::min(tolerance, farthest))) return circle;
  }
  return std::nullopt;
}
