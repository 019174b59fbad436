/*
 * Takes the mean of the points and the eigenvectors of their covariance matrix as a frame.
 */
#include "math/inertial_frame.h"

#include "math/matrix.h"

std::optional<InertialFrame> InertialFrame_P(std::span<const VRKMathPoint> points) {
  if (points.empty()) return std::nullopt;
  const double count = static_cast<double>(points.size());
  VRKMathVector sum;
  // Differences from the first point keep their digits when the points lie far from zero.
  for (const VRKMathPoint& p : points) sum += p - points[0];
  const VRKMathPoint centroid = points[0] + sum / count;
  double xx = 0, xy = 0, xz = 0, yy = 0, yz = 0, zz = 0;
  for (const VRKMathPoint& p : points) {
    const VRKMathVector d = p - centroid;
    xx += d.x * d.x, xy += d.x * d.y, xz += d.x * d.z;
    yy += d.y * d.y, yz += d.y * d.z, zz += d.z * d.z;
  }
  const Eigen::Matrix3d sums{{xx, xy, xz}, {xy, yy, yz}, {xz, yz, zz}};
  // Division by the count makes the eigenvalues variances: x = -1 and x = 1 give 2 / 2 = 1.
  const auto eigen = VRKMathNxNFullSymMatrix<3>(sums / count).EvalEigenVal();
  // The order of the columns turns round; one sign keeps the frame right-handed.
  return InertialFrame{
      centroid,
      {eigen.values[2], eigen.values[1], eigen.values[0]},
      {ToVector(eigen.vectors.col(2)), -ToVector(eigen.vectors.col(1)), ToVector(eigen.vectors.col(0))}};
}
