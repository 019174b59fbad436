#include "kernels/algebraic_torus.h"

#include "math/matrix.h"

// Tori are cyclides: a |p|⁴ + |p|² (l·p) + q(p) = 0 with a quadric q. Expanding the equation of a torus gives
// l = −4a times its centre.
std::optional<VRKMathPoint> FindTorusCentre(const FitPoints& points) {
  constexpr double kHalfSize = 15;  // of the transformed points
  VRKMathNxNFullSymMatrix<14> matrix;
  for (const VRKMathPoint& point : points.GetPoints()) {
    const Eigen::Vector3d p = ToEigen(points.Transform(point) - VRKMathPoint{}) / kHalfSize;
    const double square = p.squaredNorm();
    Eigen::Matrix<double, 14, 1> row;
    row << square * square, square * p, p.cwiseAbs2(), p[0] * p[1], p[0] * p[2], p[1] * p[2], p, 1;
    matrix += row * row.transpose();
  }
  const Eigen::Matrix<double, 14, 1> a = matrix.EvalEigenVal().vectors.col(0);
  const VRKMathVector centre = ToVector(a.segment<3>(1) / (-4 * a[0]) * kHalfSize) / points.GetScale();
  if (!std::isfinite(centre.Norm())) return std::nullopt;
  return points.GetCentre() + centre;
}
