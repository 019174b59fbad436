#include "displacement_system.h"

#include <array>

#include "system/parallel.h"

namespace {

// Leaves at most some 200 neighbours in a row; these stand for all. A vertex with thousands of them would
// join each to each in the normal matrix.
VRKMathSparseMxNMatrix ThinOut(VRKMathSparseMxNMatrix laplacian) {
  constexpr int mostNeighbors = 200;
  using Entry = VRKMathSparseMxNMatrix::InnerIterator;
  for (int row = 0; row < laplacian.rows(); ++row) {
    const int step =
        (laplacian.outerIndexPtr()[row + 1] - laplacian.outerIndexPtr()[row]) / mostNeighbors + 1;
    if (step == 1) continue;
    double all = 0, kept = 0;
    int place = 0;
    for (Entry entry(laplacian, row); entry; ++entry) {
      if (entry.col() == row) continue;
      all += entry.value();
      if (++place % step == 0)
        kept += entry.value();
      else
        entry.valueRef() = 0;
    }
    for (Entry entry(laplacian, row); entry; ++entry)
      if (entry.col() != row && kept != 0) entry.valueRef() *= all / kept;
  }
  laplacian.prune(
      [](Eigen::Index row, Eigen::Index column, double value) { return row == column || value != 0; });
  return laplacian;
}

// The matrix that steers the solution: AᵀA of the free vertices, or one near it. The nearer, the fewer steps
// a solution takes.
VRKMathSparseMxNMatrix MakeNormalMatrix(const VRKMathSparseMxNMatrix& laplacian, double share,
                                        int freeCount) {
  VRKMathSparseMxNMatrix a = ThinOut(laplacian);
  // L reaches half as far as A and takes a tenth of the time to factorise. As long as the share of L² is
  // small the two differ little, and a few more steps make up for it.
  constexpr double smallShare = 0.25;
  if (share > smallShare) a += share * VRKMathSparseMxNMatrix(a * a);
  const VRKMathSparseMxNMatrix freeColumns = a.leftCols(freeCount);
  return VRKMathSparseMxNMatrix(freeColumns.transpose()) * freeColumns;
}

}  // namespace

DisplacementSystem::DisplacementSystem(const VRKMathSparseMxNMatrix& laplacian, double share, int freeCount)
    : DisplacementSystem(laplacian, share, MakeNormalMatrix(laplacian, share, freeCount)) {}

DisplacementSystem::DisplacementSystem(const VRKMathSparseMxNMatrix& laplacian, double share,
                                       const VRKMathSparseMxNMatrix& normal)
    : m_Laplacian(laplacian),
      m_Share(share),
      m_NbEntries((normal.nonZeros() + normal.rows()) / 2),
      m_Normal(normal) {}

// A is not stored: L² joins all neighbours of a vertex to each other.
Eigen::VectorXd DisplacementSystem::Multiply(const Eigen::VectorXd& u) const {
  const Eigen::VectorXd once = m_Laplacian * u;
  return once + m_Share * (m_Laplacian * once);
}

Eigen::VectorXd DisplacementSystem::MultiplyTransposed(const Eigen::VectorXd& r) const {
  const Eigen::VectorXd once = m_Laplacian.transpose() * r;
  return once + m_Share * (m_Laplacian.transpose() * once);
}

bool DisplacementSystem::Solve(Displacements& displacements, double& energy) const {
  const Eigen::Index handleCount = displacements.rows() - m_Normal.GetSize();
  const double largest =
      handleCount > 0 ? displacements.bottomRows(handleCount).rowwise().norm().maxCoeff() : 0;
  displacements.topRows(m_Normal.GetSize()).setZero();
  std::array<double, 3> energies{};
  std::array<bool, 3> settled{};
  VRKParallelFor(0, 3, [&](int axis) {
    Eigen::VectorXd residual = -Multiply(displacements.col(axis));
    settled[axis] = Minimise(residual, displacements.col(axis), 1e-8 * largest);
    energies[axis] = residual.squaredNorm();
  });
  energy = energies[0] + energies[1] + energies[2];
  return settled[0] && settled[1] && settled[2];
}

// Conjugate gradients for least squares (Hestenes and Stiefel 1952), preconditioned with the factorised
// normal matrix. They work on A itself: the normal matrix squares its condition, and on a long thin mesh a
// single solution with it leaves the far end behind.
bool DisplacementSystem::Minimise(Eigen::VectorXd& residual, Eigen::Ref<Eigen::VectorXd> u,
                                  double smallestChange) const {
  constexpr int mostSteps = 60;
  const Eigen::Index freeCount = m_Normal.GetSize();
  Eigen::VectorXd direction = Eigen::VectorXd::Zero(u.size());  // stays 0 at the handles
  double previous = 1;
  for (int step = 0; step < mostSteps; ++step) {
    const Eigen::VectorXd gradient = MultiplyTransposed(residual).head(freeCount);
    const Eigen::VectorXd conditioned = m_Normal.Solve(gradient);
    const double slope = gradient.dot(conditioned);
    if (slope == 0) return true;
    direction.head(freeCount) = conditioned + slope / previous * direction.head(freeCount);
    previous = slope;

    const Eigen::VectorXd image = Multiply(direction);
    const double length = slope / image.squaredNorm();
    if (!std::isfinite(length)) return false;
    u += length * direction;
    residual -= length * image;
    if (std::abs(length) * direction.lpNorm<Eigen::Infinity>() <= smallestChange) return true;
  }
  return false;
}
