#pragma once

#include <Eigen/SparseCore>
#include <memory>

#include "system/export.h"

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
  Eigen::VectorXd Solve(const Eigen::VectorXd& b) const;  // from any number of threads

 private:
  struct Factors;
  std::unique_ptr<const Factors> m_Factors;
};
