#include "math/inertial_frame.h"

std::optional<InertialFrame> InertialFrame_P(std::span<const VRKMathPoint> points) {
  if (points.empty()) return std::nullopt;
  const double count = static_cast<double>(points.size());
  VRKMathVector sum;
  for (const VRKMathPoint& p : points) sum += p - points[0];
  const VRKMathPoint centroid = points[0] + sum / count;
  VRKMathNxNFullSymMatrix<3> covariance;
  for (const VRKMathPoint& p : points) {
    const Eigen::Vector3d d = ToEigen(p - centroid);
    covariance += d * d.transpose();
  }
  const auto eigen = VRKMathNxNFullSymMatrix<3>(covariance / count).EvalEigenVal();
  // The order of the columns turns round; one sign keeps the frame right-handed.
  return InertialFrame{
      centroid,
      {eigen.values[2], eigen.values[1], eigen.values[0]},
      {ToVector(eigen.vectors.col(2)), -ToVector(eigen.vectors.col(1)), ToVector(eigen.vectors.col(0))}};
}
