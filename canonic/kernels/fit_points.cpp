#include "kernels/fit_points.h"

#include <algorithm>
#include <cmath>

#include "kernels/fit_places.h"
#include "kernels/triangular_factor.h"
#include "mesh_tools/facet_sets.h"
#include "system/parallel.h"

namespace {

constexpr double kHalfSize = 15;    // half the diagonal of the transformed points
constexpr std::size_t kBlock = 64;  // points per orthogonal reduction: their table fits the first cache
// Points per task: fixed, so that the sums do not depend on the number of threads.
constexpr std::size_t kPiece = 32 * kBlock;

using Block = Eigen::Matrix<double, static_cast<int>(kBlock), Eigen::Dynamic>;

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

// Up to here a plain sum over the points is faster than one over the places.
std::size_t GetFewPoints(int degree) {
  return degree == 2 ? 20 : 100;
}

std::size_t GetSlot(int degree) {  // among the places of a point set
  return degree == 2 ? 0 : 1;
}

const Nodes& GetNodes(int degree) {
  static const Nodes quadric(2), quartic(4);
  return degree == 2 ? quadric : quartic;
}

// Triangular factor of the table with the monomials of every point, from the one of the points before
// `first`. Taken block by block, on top of the factor so far; the product of the table with itself would lose
// half the digits.
void ReduceMonomials(const FitPoints& points, int degree, std::size_t first, Eigen::MatrixXd& factor) {
  const std::span<const VRKMathPoint> all = points.GetPoints();
  const auto exponents = Exponents(degree);
  const auto size = static_cast<Eigen::Index>(exponents.size());
  std::vector<Eigen::MatrixXd> factors((all.size() - first + kPiece - 1) / kPiece);
  VRKParallelFor(0, static_cast<int>(factors.size()), [&](int piece) {
    const std::size_t start = first + piece * kPiece, end = std::min(start + kPiece, all.size());
    Eigen::MatrixXd ofPiece = Eigen::MatrixXd::Zero(size, size);
    if (piece == 0 && first > 0) ofPiece = factor;
    Block rows(kBlock, size);
    for (std::size_t i = start; i < end;) {
      Eigen::Index row = 0;
      for (; row < rows.rows() && i < end; ++row, ++i) {
        const VRKMathVector p = (points.Transform(all[i]) - VRKMathPoint{}) / kHalfSize;
        FillMonomials(exponents, p.x, p.y, p.z, rows.row(row));
      }
      rows.bottomRows(rows.rows() - row).setZero();
      TakeIntoFactor(rows, ofPiece);
    }
    factors[piece] = std::move(ofPiece);
  });
  if (!factors.empty()) factor = factors[0];
  for (std::size_t piece = 1; piece < factors.size(); ++piece) {
    Block rows = Block::Zero(kBlock, size);
    rows.topRows(size) = factors[piece];
    TakeIntoFactor(rows, factor);
  }
}

}  // namespace

FitPoints::FitPoints(std::span<const VRKMathPoint> points) : m_Points(points) {
  SetFrame();
}

FitPoints::FitPoints(const FitPoints& known, std::span<const VRKMathPoint> points)
    : m_Points(points), m_Centre(known.m_Centre), m_Scale(known.m_Scale) {
  constexpr double kFar = 4;  // times the half size: farther out the monomials would lose digits
  const std::size_t nbKnown = known.m_Points.size();
  const bool areNear = std::ranges::all_of(points.subspan(nbKnown), [&](const VRKMathPoint& p) {
    return (Transform(p) - VRKMathPoint{}).Norm() < kFar * kHalfSize;
  });
  if (!known.m_IsFinite || nbKnown <= GetFewPoints(4) || !areNear) {
    SetFrame();
    return;
  }
  for (const int degree : {2, 4})
    if (const FitPlaces* places = known.FindPlaces(degree))
      m_Places[GetSlot(degree)] = std::make_unique<const FitPlaces>(ExtendPlaces(*places, nbKnown, degree));
}

FitPoints::~FitPoints() = default;

void FitPoints::SetFrame() {
  if (m_Points.empty()) return;
  m_Centre = GetMeanPoint(m_Points);
  m_IsFinite = m_Centre.IsFinite();
  const double diagonal = GetBoxOfPoints(m_Points).GetDiagonal();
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

const FitPlaces* FitPoints::FindPlaces(int degree) const {
  const std::lock_guard lock(m_Mutex);
  return m_Places[GetSlot(degree)].get();
}

const FitPlaces& FitPoints::GetPlaces(int degree) const {
  if (const FitPlaces* found = FindPlaces(degree)) return *found;
  // Made without the lock, because it runs a parallel loop: two threads that come at once both make it.
  auto made = std::make_unique<const FitPlaces>(MakePlaces(degree));
  const std::lock_guard lock(m_Mutex);
  std::unique_ptr<const FitPlaces>& places = m_Places[GetSlot(degree)];
  if (!places) places = std::move(made);
  return *places;
}

FitPlaces FitPoints::MakePlaces(int degree) const {
  FitPlaces places;
  if (m_Points.size() <= GetFewPoints(degree)) {
    for (const VRKMathPoint& p : m_Points) places.positions.push_back(Transform(p));
    return places;
  }
  return ExtendPlaces({}, 0, degree);
}

FitPlaces FitPoints::ExtendPlaces(const FitPlaces& known, std::size_t nbKnown, int degree) const {
  FitPlaces places{GetNodes(degree).positions, {}, known.factor};
  ReduceMonomials(*this, degree, nbKnown, places.factor);
  places.weights = places.factor * GetNodes(degree).toCoefficients;
  return places;
}
