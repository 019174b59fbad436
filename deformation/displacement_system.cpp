#include "displacement_system.h"

#include <array>

#include "system/parallel.h"

DisplacementSystem::DisplacementSystem(const VRKMathSparseMxNMatrix& a,
                                       const VRKMathSparseMxNMatrix& normalMatrix, int freeCount)
    : m_FreeColumns(a.leftCols(freeCount)),
      m_HandleColumns(a.rightCols(a.cols() - freeCount)),
      m_Normal(normalMatrix) {}

VRKMathSparseMxNMatrix DisplacementSystem::MakeNormalMatrix(const VRKMathSparseMxNMatrix& a, int freeCount) {
  const VRKMathSparseMxNMatrix freeColumns = a.leftCols(freeCount);
  return VRKMathSparseMxNMatrix(freeColumns.transpose()) * freeColumns;
}

bool DisplacementSystem::Solve(Displacements& displacements, double& energy) const {
  const Eigen::Index freeCount = m_FreeColumns.cols(), handleCount = m_HandleColumns.cols();
  const double largest =
      handleCount > 0 ? displacements.bottomRows(handleCount).rowwise().norm().maxCoeff() : 0;
  std::array<double, 3> energies{};
  std::array<bool, 3> settled{};
  VRKParallelFor(0, 3, [&](int axis) {
    Eigen::VectorXd residual = m_HandleColumns * -displacements.col(axis).tail(handleCount);
    settled[axis] = Minimise(residual, displacements.col(axis).head(freeCount), 1e-8 * largest);
    energies[axis] = residual.squaredNorm();
  });
  energy = energies[0] + energies[1] + energies[2];
  return settled[0] && settled[1] && settled[2];
}

// Conjugate gradients for least squares (Hestenes and Stiefel 1952), preconditioned with the factorised
// normal matrix. They work on A itself: the normal matrix squares its condition, and on a long thin mesh a
// single solution with it leaves the far end behind.
bool DisplacementSystem::Minimise(Eigen::VectorXd& residual, Eigen::Ref<Eigen::VectorXd> free,
                                  double smallestChange) const {
  constexpr int mostSteps = 60;
  free.setZero();
  Eigen::VectorXd direction;
  double previous = 0;
  for (int step = 0; step < mostSteps; ++step) {
    const Eigen::VectorXd gradient = m_FreeColumns.transpose() * residual;
    const Eigen::VectorXd conditioned = m_Normal.Solve(gradient);
    const double slope = gradient.dot(conditioned);
    if (slope == 0) return true;
    direction = step == 0 ? conditioned : Eigen::VectorXd(conditioned + slope / previous * direction);
    previous = slope;

    const Eigen::VectorXd image = m_FreeColumns * direction;
    const double length = slope / image.squaredNorm();
    if (!std::isfinite(length)) return false;
    free += length * direction;
    residual -= length * image;
    if (std::abs(length) * direction.lpNorm<Eigen::Infinity>() <= smallestChange) return true;
  }
  return false;
}
