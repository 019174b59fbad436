#include "displacement_system.h"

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

// L reaches half as far as A and takes a tenth of the time to factorise. Up to this share of L² the factors
// leave it out, and Condition makes up for most of that.
constexpr double kSmallShare = 0.25;

// The matrix that steers the solution: AᵀA of the free vertices, or one near it. The nearer, the fewer steps
// a solution takes.
VRKMathSparseMxNMatrix MakeNormalMatrix(const VRKMathSparseMxNMatrix& laplacian, double share,
                                        int freeCount) {
  VRKMathSparseMxNMatrix a = ThinOut(laplacian);
  if (share > kSmallShare) a += share * VRKMathSparseMxNMatrix(a * a);
  const VRKMathSparseMxNMatrix freeColumns = a.leftCols(freeCount);
  return VRKMathSparseMxNMatrix(freeColumns.transpose()) * freeColumns;
}

}  // namespace

DisplacementSystem::DisplacementSystem(const VRKMathSparseMxNMatrix& laplacian, double share, int freeCount)
    : DisplacementSystem(laplacian, share, MakeNormalMatrix(laplacian, share, freeCount)) {}

DisplacementSystem::DisplacementSystem(const VRKMathSparseMxNMatrix& laplacian, double share,
                                       const VRKMathSparseMxNMatrix& normal)
    : m_Laplacian(laplacian),
      m_Transposed(laplacian.transpose()),
      m_Share(share),
      m_NbEntries((normal.nonZeros() + normal.rows()) / 2),
      m_Normal(normal) {}

namespace {

using Displacements = DisplacementSystem::Displacements;
using Axes = Eigen::Array4d;  // a number for each row of displacements

Displacements MultiplyOnce(const VRKMathSparseMxNMatrix& l, const Displacements& u) {
  Displacements result(4, l.rows());
  VRKParallelFor(0, static_cast<int>(l.rows()), [&](int row) {
    Eigen::Vector4d sum = Eigen::Vector4d::Zero();
    for (VRKMathSparseMxNMatrix::InnerIterator entry(l, row); entry; ++entry)
      sum += entry.value() * u.col(entry.col());
    result.col(row) = sum;
  });
  return result;
}

Axes Dot(const Displacements& a, const Displacements& b) {
  Axes sum = Axes::Zero();
  for (Eigen::Index i = 0; i < a.cols(); ++i) sum += a.col(i).array() * b.col(i).array();
  return sum;
}

Axes GetLargest(const Displacements& u) {
  Axes largest = Axes::Zero();
  for (Eigen::Index i = 0; i < u.cols(); ++i) largest = largest.max(u.col(i).array().abs());
  return largest;
}

}  // namespace

// A u, or Aᵀ u when l is the transposed Laplacian. A is not stored: L² joins all neighbours of a vertex to
// each other.
Displacements DisplacementSystem::Multiply(const VRKMathSparseMxNMatrix& l, const Displacements& u) const {
  const Displacements once = MultiplyOnce(l, u);
  return m_Share == 0 ? once : once + m_Share * MultiplyOnce(l, once);
}

bool DisplacementSystem::Solve(Displacements& displacements, double& energy) const {
  const Eigen::Index handleCount = displacements.cols() - m_Normal.GetSize();
  const double largest =
      handleCount > 0 ? displacements.rightCols(handleCount).colwise().norm().maxCoeff() : 0;
  displacements.leftCols(m_Normal.GetSize()).setZero();
  Displacements residual = -Multiply(m_Laplacian, displacements);
  const bool isSettled = Minimise(residual, displacements, 1e-8 * largest);
  energy = residual.squaredNorm();
  return isSettled;
}

// Solves AᵀA x = gradient roughly for the free vertices. Where the factors know L alone, A = (1 + share · L)
// L is undone by 1 − share · L on either side of them.
Displacements DisplacementSystem::Condition(Displacements gradient) const {
  const Eigen::Index freeCount = m_Normal.GetSize(), handleCount = gradient.cols() - freeCount;
  const double missing = m_Share > kSmallShare ? 0 : m_Share;
  if (missing > 0) gradient -= missing * MultiplyOnce(m_Transposed, gradient);
  Displacements x = Displacements::Zero(4, gradient.cols());
  x.leftCols(freeCount) = m_Normal.SolveFour(gradient.leftCols(freeCount));
  if (missing > 0) x -= missing * MultiplyOnce(m_Laplacian, x);
  x.rightCols(handleCount).setZero();
  return x;
}

// Conjugate gradients for least squares (Hestenes and Stiefel 1952), preconditioned with the factorised
// normal matrix. They work on A itself: the normal matrix squares its condition, and on a long thin mesh a
// single solution with it leaves the far end behind. Each axis has steps of its own, but all pass through the
// factors together.
bool DisplacementSystem::Minimise(Displacements& residual, Displacements& u, double smallestChange) const {
  constexpr int mostSteps = 60;
  const Eigen::Index handleCount = u.cols() - m_Normal.GetSize();
  Displacements direction = Displacements::Zero(4, u.cols());
  Axes previous = Axes::Ones(), previousChange = Axes::Zero();
  Eigen::Array<bool, 4, 1> isSettled = Eigen::Array<bool, 4, 1>::Constant(false);
  for (int step = 0; step < mostSteps; ++step) {
    Displacements gradient = Multiply(m_Transposed, residual);
    gradient.rightCols(handleCount).setZero();
    const Displacements conditioned = Condition(gradient);
    const Axes slope = Dot(gradient, conditioned);
    isSettled = isSettled || slope == 0;
    const Axes share = isSettled.select(0, slope / previous);
    direction = conditioned + share.matrix().asDiagonal() * direction;
    previous = slope;

    const Displacements image = Multiply(m_Laplacian, direction);
    const Axes length = isSettled.select(0, slope / Dot(image, image));
    if (!length.allFinite()) return false;
    u += length.matrix().asDiagonal() * direction;
    residual -= length.matrix().asDiagonal() * image;
    // Once a change is less than a twentieth of the one before, so is the next.
    const Axes change = length.abs() * GetLargest(direction);
    const Axes nextChange = (change < 0.05 * previousChange).select(0.05 * change, change);
    isSettled = isSettled || nextChange <= smallestChange;
    previousChange = change;
    if (isSettled.all()) return true;
  }
  return false;
}
