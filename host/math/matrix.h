#pragma once

#include <Eigen/Dense>
#include <algorithm>
#include <cmath>

#include "vector.h"

using VRKMath2x2Matrix = Eigen::Matrix2d;
using VRKMath3x3Matrix = Eigen::Matrix3d;

inline Eigen::Vector3d ToEigen(const VRKMathVector& v) {
  return {v.x, v.y, v.z};
}
inline VRKMathVector ToVector(const Eigen::Vector3d& v) {
  return {v.x(), v.y(), v.z()};
}

template <int N>
struct VRKMathEigenVal {
  Eigen::Matrix<double, N, 1> values;   // increasing
  Eigen::Matrix<double, N, N> vectors;  // unit eigenvectors in the columns, same order

  // The shortest x that solves the system best; eigenvalues up to `smallest` in magnitude are left out.
  Eigen::Matrix<double, N, 1> SolveMinimumNorm(const Eigen::Matrix<double, N, 1>& b, double smallest) const {
    Eigen::Matrix<double, N, 1> coordinates = vectors.transpose() * b;
    for (int i = 0; i < N; ++i)
      coordinates[i] = std::abs(values[i]) > smallest ? coordinates[i] / values[i] : 0.0;
    return vectors * coordinates;
  }
};

// Small symmetric matrix of a size known when compiling, so that nothing allocates: it is decomposed once per
// point inside parallel loops. Starts as zero; sums are built row by row with m += r * r.transpose().
template <int N>
class VRKMathNxNFullSymMatrix : public Eigen::Matrix<double, N, N> {
  using Base = Eigen::Matrix<double, N, N>;

 public:
  VRKMathNxNFullSymMatrix() : Base(Base::Zero()) {}
  template <class E>
  VRKMathNxNFullSymMatrix(const Eigen::MatrixBase<E>& m) : Base(m) {}

  // Values that are rounding come out as 0: the smallest value of exactly flat points would else be negative
  // every second time. Of size 3 the vectors are right-handed and the first two have a positive product with
  // a direction that lies well off every plane whose normal is on a 15-degree grid: normals of one wall keep
  // one sign. Input that is not finite gives zeros.
  VRKMathEigenVal<N> EvalEigenVal() const {
    VRKMathEigenVal<N> result;
    const double largestEntry = this->cwiseAbs().maxCoeff();
    if (!this->allFinite()) {
      result.values.setZero();
      result.vectors.setZero();
      return result;
    }
    const double scale = largestEntry > 0 ? largestEntry : 1.0;
    Eigen::SelfAdjointEigenSolver<Base> solver;
    if constexpr (N == 2)
      solver.computeDirect(*this / scale);  // as exact as steps of iteration, which size 3 needs
    else
      solver.compute(*this / scale);
    result.values = solver.eigenvalues() * scale;
    result.vectors = solver.eigenvectors();
    const double rounding = 4e-15 * result.values.cwiseAbs().maxCoeff();
    for (int i = 0; i < N; ++i)
      if (std::abs(result.values[i]) < rounding) result.values[i] = 0.0;
    if constexpr (N == 3) {
      const Eigen::Vector3d up(0.28, 0.37, 0.885);
      for (int i = 0; i < 2; ++i)
        if (result.vectors.col(i).dot(up) < 0) result.vectors.col(i) *= -1;
      result.vectors.col(2) = result.vectors.col(0).cross(result.vectors.col(1));
    }
    return result;
  }

  // False when the matrix is singular, x then stays. Centre coordinates on their mean before summing them up:
  // only then does the limit tell a slightly curved patch from a plane.
  bool Solve(const Eigen::Matrix<double, N, 1>& b, Eigen::Matrix<double, N, 1>& x) const {
    const Eigen::Matrix<double, N, 1> scale = RowScale();
    if (!scale.allFinite()) return false;
    const VRKMathEigenVal<N> eigen =
        VRKMathNxNFullSymMatrix(scale.asDiagonal() * *this * scale.asDiagonal()).EvalEigenVal();
    const Eigen::Matrix<double, N, 1> magnitudes = eigen.values.cwiseAbs();
    if (!(magnitudes.minCoeff() >= 1e-13 * magnitudes.maxCoeff()) || magnitudes.maxCoeff() == 0) return false;
    x = scale.cwiseProduct(eigen.SolveMinimumNorm(scale.cwiseProduct(b), 0.0));
    return true;
  }

 private:
  // Factors d for which the largest entry of every row and column of D·M·D is near 1; infinite for a zero
  // row.
  Eigen::Matrix<double, N, 1> RowScale() const {
    Eigen::Matrix<double, N, 1> scale = Eigen::Matrix<double, N, 1>::Ones();
    for (int pass = 0; pass < 10; ++pass) {
      const Base scaled = scale.asDiagonal() * *this * scale.asDiagonal();
      const Eigen::Matrix<double, N, 1> largest = scaled.cwiseAbs().rowwise().maxCoeff();
      scale = scale.cwiseQuotient(largest.cwiseSqrt());
      if (!scale.allFinite()) break;
    }
    return scale;
  }
};
