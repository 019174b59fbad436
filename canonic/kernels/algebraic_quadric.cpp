/*
 * Turns the ten unknown coefficients into a 6 by 6 eigenproblem: for a given degree-2 part the
 * best linear part follows from a Cholesky solve, so only the degree-2 part is left to search for.
 */
#include "kernels/algebraic_quadric.h"

#include "kernels/quadric_moments.h"
#include "system/output.h"

std::optional<Eigen::Matrix4d> FitAlgebraicQuadric(const FitPoints& points) {
  const auto frame = InertialFrame_P(points.GetPoints());
  if (!frame || IsFlat(*frame)) return std::nullopt;
  std::vector<VRKMathPoint> transformed;
  transformed.reserve(points.GetPoints().size());
  for (const VRKMathPoint& p : points.GetPoints()) transformed.push_back(points.Transform(p));

  QuadricMoments moments;
  moments.sums[0] = static_cast<double>(transformed.size());
  const QuadricScatterBlocks blocks = AccumulateQuadricMoments(transformed, {}, moments);
  // A holds the products of 1, x, y and z. It can be factorised only when the points span space,
  // which is why flat sets leave earlier.
  const Eigen::LLT<Eigen::Matrix4d> linear(blocks.A);
  if (linear.info() != Eigen::Success) {
    VRKHVMOutput::GetOut() << " Error InverseCholesky : \n";
    return std::nullopt;
  }
  const Eigen::Matrix<double, 4, 6> best = linear.solve(blocks.B);  // linear part −best · a of the part a
  const Eigen::Matrix<double, 6, 6> quadratic = blocks.C - blocks.B.transpose() * best;
  const Eigen::Matrix<double, 6, 1> a = VRKMathNxNFullSymMatrix<6>(quadratic).EvalEigenVal().vectors.col(0);
  const Eigen::Vector4d b = -best * a;  // of 1, x, y, z
  Eigen::Matrix4d matrix;
  // Off-diagonal entries count twice in the product: a term 6xy stands here as 6 twice, after the
  // halving as 3 twice, and 3 + 3 = 6.
  matrix << 2 * a[0], a[3], a[4], b[1],  //
      a[3], 2 * a[1], a[5], b[2],        //
      a[4], a[5], 2 * a[2], b[3],        //
      b[1], b[2], b[3], 2 * b[0];
  return matrix / 2;
}
