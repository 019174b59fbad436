/*
 * Fits a polynomial in two plane coordinates to the heights of points over a plane through the
 * first of them, and keeps what the fit leaves over instead of the polynomial. GetHeightRemainders
 * does this by a QR decomposition. GetRoughness and GetBend thin the points first, then turn its
 * raw numbers into deviations.
 */
#include "kernels/height_remainders.h"

#include <Eigen/Dense>
#include <algorithm>
#include <cmath>

#include "kernels/sample.h"
#include "math/plane.h"

HeightRemainders GetHeightRemainders(std::span<const VRKMathPoint> points, const VRKMathVector& normal,
                                     int degree) {
  constexpr double kSingular = 1e-6;
  // Degree 2 has 6 terms and degree 4 has 15, so the latter needs 16 points to leave a single
  // remainder.
  const Eigen::Index nbTerms = (degree + 1) * (degree + 2) / 2, count = std::ssize(points);
  if (count <= nbTerms) return {};
  const VRKMathPlane plane(points[0], normal);
  double size = 0;
  for (const VRKMathPoint& p : points) size = std::max(size, points[0].DistanceTo(p));
  if (size == 0) return {};
  std::vector<double> ofU(static_cast<std::size_t>(degree) + 1, 1), ofV = ofU;  // by power
  Eigen::MatrixXd rows(count, nbTerms);
  Eigen::VectorXd heights(count);
  for (Eigen::Index i = 0; i < count; ++i) {
    const VRKMathPoint& p = points[static_cast<std::size_t>(i)];
    double u = 0, v = 0;
    plane.Project(p, u, v);
    heights[i] = plane.GetHeight(p);
    for (int power = 1; power <= degree; ++power) {
      // Dividing by the size keeps the powers within −1 to 1, so that kSingular means the same for
      // faces of any size.
      ofU[power] = ofU[power - 1] * u / size;
      ofV[power] = ofV[power - 1] * v / size;
    }
    Eigen::Index column = 0;
    // Columns go by total degree: 1, then u and v, then u², uv and v² in columns 3 to 5, which the
    // bend relies on.
    for (int total = 0; total <= degree; ++total)
      for (int k = 0; k <= total; ++k) rows(i, column++) = ofU[total - k] * ofV[k];
  }
  const Eigen::HouseholderQR<Eigen::MatrixXd> solver(rows);
  if (!(solver.matrixQR().diagonal().cwiseAbs().minCoeff() > kSingular)) return {};
  // Turning by the orthogonal Q keeps lengths. Entries 3 to 5 hold what the second degree adds to
  // a plane; those from nbTerms on hold what no term can follow.
  const Eigen::VectorXd turned = solver.householderQ().transpose() * heights;
  HeightRemainders found{turned.segment<3>(3).norm(), {}};
  for (Eigen::Index i = nbTerms; i < count; ++i) found.values.push_back(std::abs(turned[i]));
  return found;
}

static constexpr std::size_t kEnough = 300;  // points

double GetRoughness(std::span<const VRKMathPoint> points, const VRKMathVector& normal) {
  constexpr std::size_t kFewest = 30;
  if (points.size() < kFewest) return 0;
  const std::vector<double> remainders = GetHeightRemainders(TakeAtMost(kEnough, points), normal, 4).values;
  double squares = 0;
  for (const double value : remainders) squares += value * value;
  // Divides by the number of remainders, not of points: 300 points leave 285.
  return remainders.empty() ? 0 : std::sqrt(squares / static_cast<double>(remainders.size()));
}

double GetBend(std::span<const VRKMathPoint> points, const VRKMathVector& normal) {
  const std::vector<VRKMathPoint> sample = TakeAtMost(kEnough, points);
  return GetHeightRemainders(sample, normal, 2).bend / std::sqrt(static_cast<double>(sample.size()));
}
