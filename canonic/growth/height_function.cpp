/*
 * Fits a quadratic height over the mean plane of points by least squares. Fitting and evaluation
 * both go through Locate, so they use the same terms and scale; the scale must be set before the
 * first call.
 */
#include "growth/height_function.h"

namespace {

struct PointOfSheet {
  Eigen::Matrix<double, 6, 1> terms;
  double height;
};
PointOfSheet Locate(const HeightFunction& sheet, const VRKMathPoint& q) {
  const VRKMathVector u = (q - sheet.frame.centroid) / sheet.scale;
  const double x = Dot(u, sheet.frame.axes[0]), y = Dot(u, sheet.frame.axes[1]);
  PointOfSheet point;
  // Halving the squares makes the first three factors the second derivatives of the height, in
  // scaled coordinates.
  point.terms << x * x / 2, x * y, y * y / 2, x, y, 1;
  point.height = Dot(u, sheet.frame.axes[2]);
  return point;
}

}  // namespace

double HeightFunction::GetHeight(const VRKMathPoint& q) const {
  const PointOfSheet point = Locate(*this, q);
  return scale * (point.height - factors.dot(point.terms));
}

std::optional<HeightFunction> FitHeightFunction(std::span<const VRKMathPoint> points) {
  constexpr std::size_t kFewest = 6;
  const auto frame = InertialFrame_P(points);
  if (!frame || points.size() < kFewest) return std::nullopt;
  // The scale starts at 0, grows to the farthest point's distance, and stays 0 when all points
  // coincide.
  HeightFunction sheet{*frame, 0, {}};
  for (const VRKMathPoint& p : points) sheet.scale = std::max(sheet.scale, p.DistanceTo(frame->centroid));
  if (!(sheet.scale > 0)) return std::nullopt;
  Eigen::Matrix<double, 6, 6> sum = Eigen::Matrix<double, 6, 6>::Zero();
  Eigen::Matrix<double, 6, 1> right = Eigen::Matrix<double, 6, 1>::Zero();
  for (const VRKMathPoint& p : points) {
    const PointOfSheet point = Locate(sheet, p);
    sum += point.terms * point.terms.transpose();
    right += point.height * point.terms;
  }
  sheet.factors = sum.ldlt().solve(right);
  // Points on one line, for instance, leave the factors undetermined.
  if (!sheet.factors.allFinite()) return std::nullopt;
  return sheet;
}
