#include "math/sparse.h"

#include <algorithm>

#include "math/multifrontal.h"

namespace {

// A trace of the largest diagonal entry lets a singular matrix be factorised. It is far below the least true
// pivots: a long tube held at one end has some of 4e-10.
MultifrontalFactors Factorise(Eigen::SparseMatrix<double> m) {
  const double trace =
      m.rows() > 0 ? 1e-14 * std::max(Eigen::VectorXd(m.diagonal()).cwiseAbs().maxCoeff(), 1e-280) : 0;
  for (Eigen::Index i = 0; i < m.rows(); ++i) m.coeffRef(i, i) += trace;
  return MultifrontalFactors(m, trace);
}

}  // namespace

VRKMathSparseSymMatrix::VRKMathSparseSymMatrix(const VRKMathSparseMxNMatrix& m)
    : m_Factors(std::make_unique<MultifrontalFactors>(Factorise(m))) {}
VRKMathSparseSymMatrix::VRKMathSparseSymMatrix(VRKMathSparseSymMatrix&&) noexcept = default;
VRKMathSparseSymMatrix& VRKMathSparseSymMatrix::operator=(VRKMathSparseSymMatrix&&) noexcept = default;
VRKMathSparseSymMatrix::~VRKMathSparseSymMatrix() = default;

int VRKMathSparseSymMatrix::GetSize() const {
  return m_Factors->GetSize();
}

Eigen::VectorXd VRKMathSparseSymMatrix::Solve(const Eigen::VectorXd& b) const {
  Eigen::Matrix4Xd sides = Eigen::Matrix4Xd::Zero(4, b.size());
  sides.row(0) = b.transpose();
  return SolveFour(sides).row(0).transpose();
}

Eigen::Matrix4Xd VRKMathSparseSymMatrix::SolveFour(const Eigen::Matrix4Xd& b) const {
  return m_Factors->Solve(b);
}
