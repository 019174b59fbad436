/*
 * Fits a circle to points in a plane, or to points in space once they are flattened. The search in
 * space lays a plane through the centroid along the two main axes and hands the plane coordinates
 * to VRKFindCircle. That one first drops hopeless input by a circle through three of the points,
 * then takes the algebraic fit and measures each point against it. An empty result at one step
 * ends the search.
 */
#include "math/circle.h"

#include "math/inertial_frame.h"
#include "math/matrix.h"
#include "math/plane.h"

std::optional<VRKMathCircle2D> VRKFitCircle(std::span<const VRKMathPoint2D> points) {
  constexpr double kStraight = 1e6;  // radius in extents of the points
  double extent = 0;
  for (const VRKMathPoint2D& p : points) extent = std::max({extent, std::abs(p.x), std::abs(p.y)});
  // The negated comparison also refuses an empty span, for which the extent is still 0.
  if (!(extent > 0) || !std::isfinite(extent)) return std::nullopt;
  // Each product of the row (1, x, y, s = x² + y²) with itself is summed once: arcs are fitted very often.
  double x1 = 0, y1 = 0, s1 = 0, xx = 0, xy = 0, xs = 0, yy = 0, ys = 0, ss = 0;
  for (const VRKMathPoint2D& p : points) {
    // Scaled, x and y are at most 1 and s at most 2, so the unit of length cannot make one column
    // of the sums outweigh the others.
    const double x = p.x / extent, y = p.y / extent, s = x * x + y * y;
    x1 += x, y1 += y, s1 += s;
    xx += x * x, xy += x * y, xs += x * s;
    yy += y * y, ys += y * s, ss += s * s;
  }
  const Eigen::Matrix4d sums{
      {static_cast<double>(points.size()), x1, y1, s1}, {x1, xx, xy, xs}, {y1, xy, yy, ys}, {s1, xs, ys, ss}};
  // The eigenvalues increase, so column 0 is the unit c with the least sum of squared residuals.
  // Its sign is free: the radius takes the magnitude of c[3] and the centre uses ratios.
  const Eigen::Vector4d c = VRKMathNxNFullSymMatrix<4>(sums).EvalEigenVal().vectors.col(0);
  const double discriminant = c[1] * c[1] + c[2] * c[2] - 4 * c[0] * c[3];
  const double radius = extent * std::sqrt(discriminant) / (2 * std::abs(c[3]));
  // A negative discriminant gives NaN and c[3] = 0 gives infinity or NaN, which fail the test in
  // this form.
  if (!(radius > 0 && radius <= kStraight * extent)) return std::nullopt;
  return VRKMathCircle2D{{-extent * c[1] / (2 * c[3]), -extent * c[2] / (2 * c[3])}, radius};
}

namespace {

// The circle through three points far apart misses another one by so much that none can take them all: it
// differs from the best one by a few times the tolerance at most.
bool IsFarFromCircle(std::span<const VRKMathPoint2D> points, double tolerance) {
  const auto getFarthest = [&](auto&& distance) {
    VRKMathPoint2D farthest = points.front();
    double largest = 0;
    for (const VRKMathPoint2D& p : points)
      if (const double d = distance(p); d > largest) {
        largest = d;
        farthest = p;
      }
    return farthest;
  };
  const VRKMathPoint2D origin = points.front();
  const VRKMathVector2D a = getFarthest([&](const auto& p) { return Dot(p - origin, p - origin); }) - origin;
  const VRKMathVector2D b =
      getFarthest([&](const auto& p) { return std::abs(Cross(a, p - origin)); }) - origin;
  const double twiceArea = 2 * Cross(a, b);
  if (twiceArea == 0) return false;
  const double aa = Dot(a, a), bb = Dot(b, b);
  // Centre relative to the first point: a = (2, 0) and b = (0, 2) give the divisor 8 and the
  // centre (1, 1).
  const VRKMathVector2D centre{(b.y * aa - a.y * bb) / twiceArea, (a.x * bb - b.x * aa) / twiceArea};
  const double radius = centre.Norm();
  return std::any_of(points.begin(), points.end(), [&](const VRKMathPoint2D& p) {
    return std::abs((p - origin - centre).Norm() - radius) > 10 * tolerance;
  });
}

}  // namespace

std::optional<VRKMathCircle2D> VRKFindCircle(std::span<const VRKMathPoint2D> points, double tolerance) {
  // The count is tested first because IsFarFromCircle reads the front point.
  if (points.size() < 3 || IsFarFromCircle(points, tolerance)) return std::nullopt;
  const auto circle = VRKFitCircle(points);
  if (!circle || circle->radius > VRKGetDefaultTolerance().GetLargeValue()) return std::nullopt;
  for (const VRKMathPoint2D& p : points)
    if (!(std::abs((p - circle->centre).Norm() - circle->radius) <= tolerance)) return std::nullopt;
  return circle;
}

std::optional<VRKMathSetOfPointsND::Circle> VRKMathSetOfPointsND::FindCircle(
    std::span<const VRKMathPoint> points, double tolerance) {
  if (points.size() < 3) return std::nullopt;
  const auto frame = InertialFrame_P(points);
  // EvalEigenVal turns values of rounding size into 0, so an exact comparison is enough.
  // Coinciding points end here too.
  if (frame->variances[1] == 0) return std::nullopt;  // on one line
  const VRKMathPlane plane(frame->centroid, frame->axes[0], frame->axes[1]);
  std::vector<VRKMathPoint2D> uv(points.size());
  for (std::size_t i = 0; i < points.size(); ++i) {
    if (!(plane.DistanceTo(points[i]) <= tolerance)) return std::nullopt;
    plane.Project(points[i], uv[i].x, uv[i].y);
  }
  const auto circle = VRKFindCircle(uv, tolerance);
  if (!circle) return std::nullopt;
  return Circle{circle->radius, plane.EvalPoint(circle->centre.x, circle->centre.y),
                plane.GetFirstDirection(), plane.GetSecondDirection()};
}
