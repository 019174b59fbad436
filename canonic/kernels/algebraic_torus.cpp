#include "kernels/algebraic_torus.h"

#include "math/matrix.h"

// Tori are cyclides: |p|⁴ + |p|² (l·p) + p·Q p + … = 0. Expanding the equation of a torus with centre c and
// axis A gives l = −4c, and leaves of Q − 4 c cᵀ a matrix that is the same all around A.
std::optional<TorusAxis> FindTorusAxis(const FitPoints& points) {
  constexpr double kHalfSize = 15;  // of the transformed points
  VRKMathNxNFullSymMatrix<14> matrix;
  for (const VRKMathPoint& point : points.GetPoints()) {
    const Eigen::Vector3d p = ToEigen(points.Transform(point) - VRKMathPoint{}) / kHalfSize;
    const double square = p.squaredNorm();
    Eigen::Matrix<double, 14, 1> row;
    row << square * square, square * p, p.cwiseAbs2(), p[0] * p[1], p[0] * p[2], p[1] * p[2], p, 1;
    matrix += row * row.transpose();
  }
  const Eigen::Matrix<double, 14, 1> vector = matrix.EvalEigenVal().vectors.col(0), a = vector / vector[0];
  const Eigen::Vector3d c = a.segment<3>(1) / -4;
  const Eigen::Matrix3d Q{{a[4], a[7] / 2, a[8] / 2}, {a[7] / 2, a[5], a[9] / 2}, {a[8] / 2, a[9] / 2, a[6]}};
  const Eigen::Matrix3d around = Q - 4 * c * c.transpose();
  if (!around.allFinite()) return std::nullopt;
  const Eigen::SelfAdjointEigenSolver<Eigen::Matrix3d> solver(around);
  const Eigen::Vector3d& values = solver.eigenvalues();
  const int odd = values[1] - values[0] > values[2] - values[1] ? 0 : 2;  // the other two are equal
  return TorusAxis{points.GetCentre() + ToVector(c * kHalfSize) / points.GetScale(),
                   ToVector(solver.eigenvectors().col(odd))};
}
