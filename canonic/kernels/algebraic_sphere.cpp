/*
 * Finds the sphere as the eigenvector of a 5 by 5 scatter matrix, then reads centre and radius
 * from its coefficients.
 */
#include "kernels/algebraic_sphere.h"

#include "math/matrix.h"
#include "mesh_tools/facet_sets.h"

std::optional<SphereValues> FitAlgebraicSphere(std::span<const VRKMathPoint> points) {
  const double extent = GetBoxOfPoints(points).GetDiagonal();
  if (!(extent > 0)) return std::nullopt;
  const VRKMathPoint centroid = GetMeanPoint(points);
  VRKMathNxNFullSymMatrix<5> matrix;
  for (const VRKMathPoint& point : points) {
    // Centring and scaling keep the entries 1, p and |p|² comparable in size, wherever the points
    // lie.
    const Eigen::Vector3d p = ToEigen((point - centroid) / extent);
    Eigen::Matrix<double, 5, 1> row;
    row << 1, p, p.squaredNorm();
    matrix += row * row.transpose();
  }
  const Eigen::Matrix<double, 5, 1> a = matrix.EvalEigenVal().vectors.col(0);
  const double discriminant = a.segment<3>(1).squaredNorm() - 4 * a[0] * a[4];
  // Points on a plane give the ball that their rounding makes of them.
  constexpr double kLargestRadius = 1e6;  // in extents
  // A negative discriminant makes this NaN and a vanishing a[4] makes it infinite or NaN; the
  // negated comparisons below refuse them all.
  const double radius = extent * std::sqrt(discriminant) / (2 * std::abs(a[4]));
  if (!(discriminant > 0) || !(radius <= kLargestRadius * extent)) return std::nullopt;
  return SphereValues{centroid + ToVector(-a.segment<3>(1) / (2 * a[4]) * extent), radius};
}
