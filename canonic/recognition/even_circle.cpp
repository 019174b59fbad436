#include "recognition/even_circle.h"

#include <algorithm>

#include "math/circle.h"
#include "part_surface/exactness.h"
#include "recognition/curve_corners.h"

namespace {

// From one corner to the next.
struct Sides {
  double shortest = VRKMathInfinite, longest = 0;
};

// Nothing unless the corners stand round a circle in their order, always ahead.
std::optional<Sides> MeasureSides(std::span<const VRKMathPoint> corners, bool isClosed,
                                  const CylinderValues& circle) {
  Sides sides;
  for (std::size_t i = 0; i + !isClosed < corners.size(); ++i) {
    const VRKMathPoint &from = corners[i], &to = corners[(i + 1) % corners.size()];
    if (!(Dot(Cross(to - circle.point, from - circle.point), circle.axis) > 0)) return std::nullopt;
    const double side = from.DistanceTo(to);
    sides.shortest = std::min(sides.shortest, side);
    sides.longest = std::max(sides.longest, side);
  }
  return sides;
}

// The circle on which corners lie, which run clockwise as seen from the tip of its axis.
std::optional<CylinderValues> FindCircleOfCorners(std::span<const VRKMathPoint> corners, double tolerance) {
  const auto found = VRKMathSetOfPointsND::FindCircle(corners, tolerance);
  if (!found) return std::nullopt;
  CylinderValues circle{found->centre, Cross(found->direction1, found->direction2), found->radius};
  if (Dot(Cross(corners[1] - circle.point, corners[0] - circle.point), circle.axis) < 0)
    circle.axis = -circle.axis;
  return circle;
}

std::vector<VRKMathPoint> GetVertices(const VRKIPolyCurve& curve) {
  std::vector<VRKMathPoint> vertices;
  for (const int vertex : curve.GetVertexIterator()) vertices.push_back(curve.GetVertexPosition(vertex));
  return vertices;
}

std::vector<VRKMathPoint> GetCorners(const VRKIPolyCurve& curve, double straight) {
  std::vector<VRKMathPoint> corners;
  for (const int vertex : FindCornersOfCurve(curve, straight))
    corners.push_back(curve.GetVertexPosition(vertex));
  return corners;
}

std::optional<CylinderValues> FindCircleOfRing(std::span<const VRKMathPoint> corners, double tolerance) {
  constexpr std::size_t kFewest = 12;
  constexpr double kAlike = 1.02;  // longest side per shortest
  if (corners.size() < kFewest) return std::nullopt;
  const auto circle = FindCircleOfCorners(corners, tolerance);
  const auto sides = circle ? MeasureSides(corners, true, *circle) : std::nullopt;
  return sides && sides->longest <= kAlike * sides->shortest ? circle : std::nullopt;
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
  for (const double straight : {tolerance, 0.0})
    if (const auto circle = FindCircleOfRing(GetCorners(outline, straight), std::min(tolerance, farthest)))
      return circle;
  return std::nullopt;
}

// Few corners stand evenly on a circle by chance, as those of a bay do: they must be as exact as files write
// them.
std::optional<CylinderValues> FindEvenArc(const VRKIPolyCurve& curve, double farthest) {
  constexpr std::size_t kFewest = 4;
  constexpr double kFewestAround = 12, kMostAround = 36;  // finer ones are arcs by any measure, or straight
  constexpr double kDeepest = 0.04;  // the middle of such an edge, in diagonals of the box of its arc
  const double size = curve.GetBoundingBox().GetDiagonal(), tolerance = kRounded * size;
  // Others can take long to divide into their corners.
  if (curve.IsClosed() || !FindCircleOfCorners(GetVertices(curve), kDeepest * size)) return std::nullopt;
  const std::vector<VRKMathPoint> corners = GetCorners(curve, tolerance);
  if (corners.size() < kFewest) return std::nullopt;
  const auto circle = FindCircleOfCorners(corners, std::min(tolerance, farthest));
  const auto sides = circle ? MeasureSides(corners, false, *circle) : std::nullopt;
  if (!sides) return std::nullopt;
  const auto getSide = [&](double around) { return 2 * circle->radius * std::sin(VRKPI / around); };
  const double longest = std::min(getSide(kFewestAround), sides->shortest) + 2 * tolerance;
  return sides->longest <= longest && sides->shortest >= getSide(kMostAround) ? circle : std::nullopt;
}

}  // namespace

std::optional<CylinderValues> FindEvenCircle(const VRKIPolyCurve& curve, double farthest) {
  const auto ring = FindEvenRing(curve, farthest);
  return ring ? ring : FindEvenArc(curve, farthest);
}
