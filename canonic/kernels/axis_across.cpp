/*
 * Sums the outer products of the normals and takes the direction along which their squared
 * components add up to least.
 */
#include "kernels/axis_across.h"

#include "math/matrix.h"

VRKMathVector FindAxisAcross(std::span<const VRKMathVector> normals) {
  VRKMathNxNFullSymMatrix<3> sum;
  for (const VRKMathVector& normal : normals) {
    const Eigen::Vector3d n = ToEigen(normal);
    sum += n * n.transpose();
  }
  return ToVector(sum.EvalEigenVal().vectors.col(0));
}
