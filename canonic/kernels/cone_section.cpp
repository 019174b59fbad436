/*
 * Converts a cone between two descriptions and fits its profile. One has the apex and half angle;
 * the other, the section, has a point on the axis with the radius and slope there, and so stays
 * finite as the cone nears a cylinder. Both fits reduce points to position along the axis and
 * distance from it, where a cone is a straight line. The axis line itself is never refitted here.
 */
#include "kernels/cone_section.h"

#include <algorithm>
#include <cmath>

#include "math/matrix.h"

FormValues GetSection(const FormValues& cone) {
  constexpr double kSmallestCosine = 1e-6;
  const VRKMathVector axis = cone.GetAxis().Normalized();
  const double height = Dot(VRKMathPoint{} - cone.GetPoint(), axis);
  // The floor keeps the slope finite, at most about a million, as the half angle nears 90 degrees.
  const double cosine = std::max(std::abs(std::cos(cone[Slot::HalfAngle])), kSmallestCosine);
  FormValues section = cone;
  section.SetPoint(cone.GetPoint() + height * axis);
  section.SetAxis(axis);
  // Slope and height share a sign, so the radius cannot be negative. With a half angle of 45
  // degrees, an apex 10 before the section gives slope 1 and radius 10, one 10 behind it slope −1
  // and again radius 10.
  section[Slot::Slope] = std::copysign(std::sqrt(1 / (cosine * cosine) - 1), height);
  section[Slot::Radius] = section[Slot::Slope] * height;
  return section;
}

FormValues GetSectionOfProfile(const FormValues& section, const FitPoints& points, bool isSlopeFree) {
  const VRKMathPoint origin = section.GetPoint();
  const VRKMathVector axis = section.GetAxis();
  const std::vector<VRKMathPoint> sample = points.GetSample();
  std::vector<std::array<double, 2>> profile;
  double meanT = 0, meanR = 0;
  for (const VRKMathPoint& p : sample) {
    const double t = Dot(p - origin, axis), r = (p - origin - t * axis).Norm();
    profile.push_back({t, r});
    meanT += t / static_cast<double>(sample.size());
    meanR += r / static_cast<double>(sample.size());
  }
  double sumTT = 0, sumTR = 0;
  for (const auto& [t, r] : profile) {
    sumTT += (t - meanT) * (t - meanT);
    sumTR += (t - meanT) * (r - meanR);
  }
  FormValues result = section;
  // A fixed slope keeps its size and takes only its sign from the points. A free one is the
  // least-squares slope, or 0 when all points share one position.
  double& slope = result[Slot::Slope];
  if (!isSlopeFree)
    slope = std::copysign(slope, sumTR);
  else
    slope = sumTT > 0 ? sumTR / sumTT : 0;
  // The line runs through the mean: (0, 1) and (2, 3) give slope 1, means 1 and 2, and radius 1.
  result[Slot::Radius] = meanR - slope * meanT;
  return result;
}

FormValues GetCone(const FormValues& section, FormValues cone) {
  constexpr double kSmallestSlope = 1e-7;
  const VRKMathVector axis = section.GetAxis().Normalized();
  double slope = section[Slot::Slope];
  // Keeps the division below finite: a near-cylinder gets a very distant apex.
  if (std::abs(slope) < kSmallestSlope) slope = std::copysign(kSmallestSlope, slope);
  cone.SetAxis(axis);
  // Going back radius / slope along the axis brings the radius to 0, which is the apex.
  cone.SetPoint(section.GetPoint() - section[Slot::Radius] / slope * axis);
  cone[Slot::HalfAngle] = std::atan(std::abs(slope));
  return cone;
}

std::optional<FormValues> FitProfile(const FormValues& cone, const FitPoints& points) {
  const VRKMathPoint origin = GetSection(cone).GetPoint();
  const VRKMathVector axis = cone.GetAxis().Normalized();
  std::vector<Eigen::Vector2d> profile;  // position and distance
  Eigen::Vector2d mean = Eigen::Vector2d::Zero();
  for (const VRKMathPoint& p : points.GetPoints()) {
    // The cone must be given in the transformed coordinates too.
    const VRKMathVector u = points.Transform(p) - origin;
    profile.emplace_back(Dot(u, axis), Cross(u, axis).Norm());
    mean += profile.back();
  }
  mean /= static_cast<double>(profile.size());
  Eigen::Matrix2d spread = Eigen::Matrix2d::Zero();
  for (const Eigen::Vector2d& p : profile) spread += (p - mean) * (p - mean).transpose();
  // Direction of the main axis of the scatter, which minimises distances across the line rather
  // than radii alone. For (0, 1) and (2, 3) it is atan2(4, 0) / 2, or 45 degrees, and the apex
  // lands at 1 − 2 / 1 = −1.
  const double angle = std::atan2(2 * spread(0, 1), spread(0, 0) - spread(1, 1)) / 2;
  constexpr double kSmallestSlope = 1e-7;
  const double slope = std::tan(angle);
  // Refuses a profile that is nearly a cylinder or a flat disk, and NaN through the negations.
  if (!(std::abs(slope) > kSmallestSlope) || !(std::abs(slope) < 1 / kSmallestSlope)) return std::nullopt;
  FormValues fitted = cone;
  fitted.SetPoint(origin + (mean[0] - mean[1] / slope) * axis);
  fitted[Slot::HalfAngle] = std::abs(angle);
  return fitted;
}
