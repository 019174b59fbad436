#include "kernels/fit_points.h"

#include <algorithm>
#include <cmath>

#include "math/box.h"

namespace {

constexpr double kHalfSize = 15;  // the transformed points lie within ± this
constexpr int kFewPoints = 100;   // up to here a plain sum is faster
constexpr int kBlock = 512;       // points per orthogonal reduction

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
  const std::size_t place = degree == 2 ? 0 : 1;
  std::call_once(m_Once[place], [&] { m_Places[place] = MakePlaces(degree); });
  return m_Places[place];
}

FitPoints::Places FitPoints::MakePlaces(int degree) const {
  Places places;
  if (m_Points.size() <= kFewPoints) {
    for (const VRKMathPoint& p : m_Points) places.positions.push_back(Transform(p));
    return places;
  }
  // Triangular factor R of the table of monomials: |R c| = |table · c| for every polynomial c. Taken block by
  // block, on top of the factor so far; the product of the table with itself would lose half the digits.
  const auto exponents = Exponents(degree);
  const auto size = static_cast<Eigen::Index>(exponents.size());
  Eigen::MatrixXd factor = Eigen::MatrixXd::Zero(size, size);
  Eigen::MatrixXd stack(size + kBlock, size);
  for (std::size_t start = 0; start < m_Points.size(); start += kBlock) {
    const auto count = static_cast<Eigen::Index>(std::min<std::size_t>(kBlock, m_Points.size() - start));
    stack.topRows(size) = factor;
    for (Eigen::Index i = 0; i < count; ++i) {
      const VRKMathVector p =
          (Transform(m_Points[start + static_cast<std::size_t>(i)]) - VRKMathPoint{}) / kHalfSize;
      FillMonomials(exponents, p.x, p.y, p.z, stack.row(size + i));
    }
    const Eigen::HouseholderQR<Eigen::MatrixXd> qr(stack.topRows(size + count));
    factor = qr.matrixQR().topRows(size).triangularView<Eigen::Upper>();
  }
  places.positions = GetNodes(degree).positions;
  places.weights = factor * GetNodes(degree).toCoefficients;
  return places;
}
