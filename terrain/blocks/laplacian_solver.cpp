#include "blocks/laplacian_solver.h"

#include <algorithm>

namespace {

using Matrix = VRKMathSparseMxNMatrix;

// Gathers each unknown with its neighbours, as long as none of them is taken; the others join a group beside
// them. Gives the group of every unknown and the number of groups.
std::pair<std::vector<int>, int> FindGroups(const Matrix& matrix) {
  const int n = static_cast<int>(matrix.rows());
  std::vector<int> groupOf(static_cast<std::size_t>(n), -1);
  int nbGroups = 0;
  const auto isFree = [&](int i) {
    for (Matrix::InnerIterator entry(matrix, i); entry; ++entry)
      if (groupOf[entry.col()] >= 0) return false;
    return true;
  };
  for (int i = 0; i < n; ++i) {
    if (!isFree(i)) continue;
    for (Matrix::InnerIterator entry(matrix, i); entry; ++entry) groupOf[entry.col()] = nbGroups;
    ++nbGroups;
  }
  const std::vector<int> kernels = groupOf;
  for (int i = 0; i < n; ++i)
    for (Matrix::InnerIterator entry(matrix, i); entry && groupOf[i] < 0; ++entry)
      groupOf[i] = kernels[entry.col()];
  return {groupOf, nbGroups};
}

// 4/3 of the inverse of the largest eigenvalue of the matrix divided by its diagonal, or less.
Eigen::VectorXd FindDamping(const Matrix& matrix) {
  const Eigen::VectorXd diagonal = matrix.diagonal();
  const Eigen::VectorXd sums = matrix.cwiseAbs() * Eigen::VectorXd::Ones(matrix.cols());
  const double largest = std::max(2.0, sums.cwiseQuotient(diagonal).maxCoeff());
  return 4.0 / 3 / largest * diagonal.cwiseInverse();
}

// A rough solution from smaller and smaller copies of a system: smoothed aggregation (Vaněk, Mandel and
// Brezina 1996). A small system is factorised and solved exactly.
class Cycle {
 public:
  explicit Cycle(Matrix matrix) : m_Matrix(std::move(matrix)) {
    constexpr int kMostFactorised = 5000;
    const int n = static_cast<int>(m_Matrix.rows());
    if (n > kMostFactorised) {
      const auto [groupOf, nbGroups] = FindGroups(m_Matrix);
      if (nbGroups < 0.9 * n) Coarsen(groupOf, nbGroups);
    }
    if (!m_Coarser) m_Factors.emplace(m_Matrix);  // small, or nothing hangs together
  }

  const Matrix& GetMatrix() const { return m_Matrix; }

  Eigen::VectorXd Solve(const Eigen::VectorXd& right) const {
    if (m_Factors) return m_Factors->Solve(right);
    Eigen::VectorXd x = m_Damping.cwiseProduct(right);
    x += m_Interpolation * m_Coarser->Solve(m_Interpolation.transpose() * (right - m_Matrix * x));
    x += m_Damping.cwiseProduct(right - m_Matrix * x);
    return x;
  }

 private:
  void Coarsen(const std::vector<int>& groupOf, int nbGroups) {
    const Eigen::Index n = m_Matrix.rows();
    m_Damping = FindDamping(m_Matrix);
    Matrix constant(n, nbGroups);
    constant.reserve(Eigen::VectorXi::Ones(n));
    for (Eigen::Index i = 0; i < n; ++i) constant.insert(i, groupOf[static_cast<std::size_t>(i)]) = 1;
    m_Interpolation = constant - Matrix(m_Damping.asDiagonal() * Matrix(m_Matrix * constant));
    m_Coarser =
        std::make_unique<Cycle>(Matrix(m_Interpolation.transpose()) * Matrix(m_Matrix * m_Interpolation));
  }

  Matrix m_Matrix;
  std::optional<VRKMathSparseSymMatrix> m_Factors;
  Eigen::VectorXd m_Damping;  // of a Jacobi step, divided by the diagonal
  Matrix m_Interpolation;     // from the coarser system
  std::unique_ptr<Cycle> m_Coarser;
};

}  // namespace

// Conjugate gradients (Hestenes and Stiefel 1952) on the rough solutions.
std::optional<Eigen::VectorXd> SolveLaplacian(Matrix matrix, const Eigen::VectorXd& right,
                                              double largestError) {
  constexpr int kMostSteps = 200;
  const Cycle cycle(std::move(matrix));
  const Eigen::ArrayXd largest = largestError * cycle.GetMatrix().diagonal().array();
  Eigen::VectorXd x = Eigen::VectorXd::Zero(right.size()), direction = x;
  double former = 1;
  for (int step = 0; step < kMostSteps; ++step) {
    const Eigen::VectorXd residual = right - cycle.GetMatrix() * x;
    if ((residual.array().abs() <= largest).all()) return x;
    const Eigen::VectorXd z = cycle.Solve(residual);
    const double product = residual.dot(z);
    direction = z + (step == 0 ? 0 : product / former) * direction;
    former = product;
    x += product / direction.dot(cycle.GetMatrix() * direction) * direction;
  }
  return std::nullopt;
}
