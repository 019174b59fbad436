#pragma once

#include <Eigen/SparseCore>
#include <memory>

#include "../system/export.h"

class MultifrontalFactors;
using VRKMathSparseMxNMatrix = Eigen::SparseMatrix<double, Eigen::RowMajor>;

// A large symmetric system without negative eigenvalues, factorised once at construction and solved many
// times. Unknowns that nothing holds (parts without a fixed vertex, single vertices) get 0 when their right
// side is 0.
class VRK_EXPORT VRKMathSparseSymMatrix {
 public:
  explicit VRKMathSparseSymMatrix(const VRKMathSparseMxNMatrix& m);
  VRKMathSparseSymMatrix(VRKMathSparseSymMatrix&&) noexcept;
  VRKMathSparseSymMatrix& operator=(VRKMathSparseSymMatrix&&) noexcept;
  ~VRKMathSparseSymMatrix();

  int GetSize() const;
  // Both from any number of threads.
  Eigen::VectorXd Solve(const Eigen::VectorXd& b) const;
  // Four right sides in the time of one: a row for each of them, a column per unknown.
  Eigen::Matrix4Xd SolveFour(const Eigen::Matrix4Xd& b) const;

 private:
  std::unique_ptr<const MultifrontalFactors> m_Factors;
};
