#include "math/sparse.h"

#include <Eigen/SparseCholesky>

struct VRKMathSparseSymMatrix::Factors {
  Eigen::SimplicialLDLT<Eigen::SparseMatrix<double>> ldlt;
};

VRKMathSparseSymMatrix::VRKMathSparseSymMatrix(const VRKMathSparseMxNMatrix& m) {
  // A trace of the largest diagonal entry lets a singular matrix be factorised. No pivot is cut off: a long
  // tube held at one end has true pivots of 4e-10.
  const double shift =
      m.rows() > 0 ? 1e-14 * std::max(Eigen::VectorXd(m.diagonal()).cwiseAbs().maxCoeff(), 1e-280) : 0;
  auto factors = std::make_unique<Factors>();
  factors->ldlt.setShift(shift);
  factors->ldlt.compute(Eigen::SparseMatrix<double>(m));
  m_Factors = std::move(factors);
}
VRKMathSparseSymMatrix::VRKMathSparseSymMatrix(VRKMathSparseSymMatrix&&) noexcept = default;
VRKMathSparseSymMatrix& VRKMathSparseSymMatrix::operator=(VRKMathSparseSymMatrix&&) noexcept = default;
VRKMathSparseSymMatrix::~VRKMathSparseSymMatrix() = default;

int VRKMathSparseSymMatrix::GetSize() const {
  return static_cast<int>(m_Factors->ldlt.rows());
}

Eigen::VectorXd VRKMathSparseSymMatrix::Solve(const Eigen::VectorXd& b) const {
  if (GetSize() == 0) return {};
  return m_Factors->ldlt.solve(b);
}
