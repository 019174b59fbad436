/*
 * Fits a circle to the points as seen in a half plane through the axis; its radius becomes the
 * minor one, its distance from the axis the major one.
 */
#include "kernels/torus_start.h"

#include "math/circle.h"

std::optional<TorusValues> StartTorusFromProfile(std::span<const VRKMathPoint> points,
                                                 const VRKMathPoint& axisPoint, const VRKMathVector& axis) {
  std::vector<VRKMathPoint2D> profile;
  VRKMathVector2D sum;
  for (const VRKMathPoint& p : points) {
    profile.push_back({Cross(p - axisPoint, axis).Norm(), Dot(p - axisPoint, axis)});
    sum = {sum.x + profile.back().x, sum.y + profile.back().y};
  }
  const VRKMathVector2D mean = sum / static_cast<double>(profile.size());
  // The circle is fitted about the mean, which both coordinates of its centre get back below.
  for (VRKMathPoint2D& p : profile) p = p - mean;
  const auto circle = VRKFitCircle(profile);
  if (!circle) return std::nullopt;
  return TorusValues{axisPoint + (circle->centre.y + mean.y) * axis, axis, circle->radius,
                     std::abs(circle->centre.x + mean.x)};
}
