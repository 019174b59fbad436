/*
 * Projects the points into the plane's coordinates, fits a circle there and lifts its centre back
 * into space, then measures the errors on the original points against the cylinder that stands on
 * that circle.
 */
#include "fillet_sections/conic_fit.h"

#include <vector>

#include "kernels/canonic_form.h"
#include "math/circle.h"

std::optional<VRKPolyP2D_ConicFit2D> VRKPolyP2D_ConicFit2D::Fit(std::span<const VRKMathPoint> points,
                                                                const VRKMathPlane& plane) {
  if (points.size() < 2) return std::nullopt;
  std::vector<VRKMathPoint2D> uv(points.size());
  VRKMathVector2D sum;
  for (std::size_t i = 0; i < points.size(); ++i) {
    plane.Project(points[i], uv[i].x, uv[i].y);
    sum = sum + VRKMathVector2D{uv[i].x, uv[i].y};
  }
  const VRKMathVector2D mean = sum / static_cast<double>(points.size());
  // About their mean the coordinates stay small, wherever the plane's origin lies.
  for (VRKMathPoint2D& p : uv) p = p - mean;
  const auto circle = VRKFitCircle(uv);
  // Points nearly on a line may still give a circle, but a huge one, which counts as none.
  if (!circle || circle->radius > VRKGetDefaultTolerance().GetLargeValue()) return std::nullopt;
  VRKPolyP2D_ConicFit2D fit;
  fit.centre = plane.EvalPoint(mean.x + circle->centre.x, mean.y + circle->centre.y);
  fit.radius = circle->radius;
  const CylinderValues cylinder{fit.centre, plane.GetNormal(), fit.radius};
  fit.errors = FitErrors::Measure(points, [&](const VRKMathPoint& p) { return GetDistance(cylinder, p); });
  return fit;
}
