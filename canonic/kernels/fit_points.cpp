#include "kernels/fit_points.h"

#include <algorithm>
#include <cmath>

#include "math/box.h"
#include "system/parallel.h"

namespace {

constexpr double kHalfSize = 15;         // half the diagonal of the transformed points
constexpr std::size_t kFewPoints = 100;  // up to here a plain sum is faster
constexpr std::size_t kBlock = 512;      // points per orthogonal reduction
// Points per task: fixed, so that the sums do not depend on the number of threads.
constexpr std::size_t kPiece = 32 * kBlock;

// Exponents of all monomials x^i y^j z^l up to a degree.
std::vector<std::array<int, 3>> Exponents(int degree) {
  std::vector<std::array<int, 3>> exponents;
  for (int i = 0; i <= degree; ++i)
    for (int j = 0; i + j <= degree; ++j)
      for (int l = 0; i + j + l <= degree; ++l) exponents.push_back({i, j, l});
  return exponents;
}

// The monomials at a point of the box [−1, 1]³.
void FillMonomials(const std::vector<std::array<int, 3>>& exponents, double x, double y, double z,
                   Eigen::Ref<Eigen::RowVectorXd, 0, Eigen::InnerStride<>> row) {
  std::array<std::array<double, 5>, 3> powers;
  const std::array<double, 3> p{x, y, z};
  for (int c = 0; c < 3; ++c) {
    powers[c][0] = 1;
    for (int i = 1; i < 5; ++i) powers[c][i] = powers[c][i - 1] * p[c];
  }
  for (std::size_t k = 0; k < exponents.size(); ++k)
    row[static_cast<Eigen::Index>(k)] =
        powers[0][exponents[k][0]] * powers[1][exponents[k][1]] * powers[2][exponents[k][2]];
}

// Fixed places at which the values of a polynomial determine it, and the map from these values to its
// coefficients.
struct Nodes {
  std::vector<VRKMathPoint> positions;
  Eigen::MatrixXd toCoefficients;

  explicit Nodes(int degree) {
    constexpr std::array<double, 5> g{0, 1, -1, 0.5, -0.5};
    const auto exponents = Exponents(degree);
    const auto size = static_cast<Eigen::Index>(exponents.size());
    Eigen::MatrixXd monomials(size, size);
    for (Eigen::Index k = 0; k < size; ++k) {
      const auto& [i, j, l] = exponents[static_cast<std::size_t>(k)];
      positions.push_back({kHalfSize * g[i], kHalfSize * g[j], kHalfSize * g[l]});
      FillMonomials(exponents, g[i], g[j], g[l], monomials.row(k));
    }
    toCoefficients = monomials.inverse();
  }
};

const Nodes& GetNodes(int degree) {
  static const Nodes quadric(2), quartic(4);
  return degree == 2 ? quadric : quartic;
}

// The triangular matrix R with |R c| = |rows · c| for every c.
Eigen::MatrixXd GetTriangularFactor(const Eigen::Ref<const Eigen::MatrixXd>& rows) {
  const Eigen::HouseholderQR<Eigen::MatrixXd> qr(rows);
  return qr.matrixQR().topRows(rows.cols()).triangularView<Eigen::Upper>();
}

}  // namespace

FitPoints::FitPoints(std::span<const VRKMathPoint> points) : m_Points(points) {
  VRKMathBox box;
  VRKMathVector sum;
  for (const VRKMathPoint& p : points) {
    box.AddInside(p);
    sum += p - points[0];
  }
  if (points.empty()) return;
  m_Centre = points[0] + sum / static_cast<double>(points.size());
  m_IsFinite = std::isfinite(m_Centre.x) && std::isfinite(m_Centre.y) && std::isfinite(m_Centre.z);
  const double diagonal = box.GetDiagonal();
  if (diagonal > 0 && std::isfinite(2 * kHalfSize / diagonal)) m_Scale = 2 * kHalfSize / diagonal;
}

std::vector<VRKMathPoint> FitPoints::GetSample() const {
  constexpr std::size_t kMost = 1000;
  const std::size_t step = (m_Points.size() + kMost - 1) / kMost;
  std::vector<VRKMathPoint> sample;
  sample.reserve(kMost);
  for (std::size_t i = 0; i < m_Points.size(); i += step) sample.push_back(Transform(m_Points[i]));
  return sample;
}

const FitPoints::Places& FitPoints::GetPlaces(int degree) const {
  std::unique_ptr<const Places>& places = m_Places[degree == 2 ? 0 : 1];
  {
    const std::lock_guard lock(m_Mutex);
    if (places) return *places;
  }
  // Made without the lock, because it runs a parallel loop: two threads that come at once both make it.
  auto made = std::make_unique<const Places>(MakePlaces(degree));
  const std::lock_guard lock(m_Mutex);
  if (!places) places = std::move(made);
  return *places;
}

FitPoints::Places FitPoints::MakePlaces(int degree) const {
  Places places;
  if (m_Points.size() <= kFewPoints) {
    for (const VRKMathPoint& p : m_Points) places.positions.push_back(Transform(p));
    return places;
  }
  places.positions = GetNodes(degree).positions;
  places.weights = ReduceMonomials(degree) * GetNodes(degree).toCoefficients;
  return places;
}

// Triangular factor of the table with the monomials of every point. Taken block by block, on top of the
// factor so far; the product of the table with itself would lose half the digits.
Eigen::MatrixXd FitPoints::ReduceMonomials(int degree) const {
  const auto exponents = Exponents(degree);
  const auto size = static_cast<Eigen::Index>(exponents.size());
  const auto nbPieces = static_cast<int>((m_Points.size() + kPiece - 1) / kPiece);
  Eigen::MatrixXd factors(nbPieces * size, size);
  VRKParallelFor(0, nbPieces, [&](int piece) {
    const std::size_t end = std::min((piece + std::size_t{1}) * kPiece, m_Points.size());
    Eigen::MatrixXd rows = Eigen::MatrixXd::Zero(size + static_cast<Eigen::Index>(kBlock), size);
    for (std::size_t i = piece * kPiece; i < end;) {
      Eigen::Index row = size;
      for (; row < rows.rows() && i < end; ++row, ++i) {
        const VRKMathVector p = (Transform(m_Points[i]) - VRKMathPoint{}) / kHalfSize;
        FillMonomials(exponents, p.x, p.y, p.z, rows.row(row));
      }
      rows.topRows(size) = GetTriangularFactor(rows.topRows(row));
    }
    factors.middleRows(piece * size, size) = rows.topRows(size);
  });
  return nbPieces == 1 ? factors : GetTriangularFactor(factors);
}
