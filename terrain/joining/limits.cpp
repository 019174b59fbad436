#include "joining/limits.h"

#include <algorithm>
#include <cmath>

#include "mesh/facet_geometry.h"

namespace {

double GetLargestInPlan(const VRKIPolyMesh& mesh) {  // coordinate
  double largest = 0;
  for (const int t : mesh.GetTriangleIterator())
    for (const VRKMathPoint& p : mesh.GetTrianglePositions(t))
      largest = std::max({largest, std::abs(p.x), std::abs(p.y)});
  return largest;
}

bool IsMultiple(double coordinate, int powerOfTen) {
  // Powers above 1 are exact, those below are not.
  static constexpr std::array kPowers{1e0, 1e1, 1e2,  1e3,  1e4,  1e5,  1e6,  1e7,
                                      1e8, 1e9, 1e10, 1e11, 1e12, 1e13, 1e14, 1e15};
  const double parts = powerOfTen < 0 ? coordinate * kPowers[-powerOfTen] : coordinate / kPowers[powerOfTen];
  return std::abs(parts - std::round(parts)) <= 4e-16 * std::abs(parts);
}

// The largest power of ten from one to another of which all coordinates in plan are multiples, as in a file
// with few digits; 0 when there is none.
double GetDigit(const VRKIPolyMesh& mesh, double smallest, double largest) {
  const int lowest = static_cast<int>(std::max(-15.0, std::ceil(std::log10(smallest))));
  int power = static_cast<int>(std::min(15.0, std::floor(std::log10(largest))));
  if (power < lowest) return 0;
  for (const int t : mesh.GetTriangleIterator())
    for (const VRKMathPoint& p : mesh.GetTrianglePositions(t))
      while (!IsMultiple(p.x, power) || !IsMultiple(p.y, power))
        if (--power < lowest) return 0;
  return std::pow(10, power);
}

}  // namespace

JoiningLimits::JoiningLimits(const std::vector<const VRKIPolyMesh*>& pieces) {
  constexpr double kSteepGround = 3, kWall = 100;  // slopes
  double largest = 0;                              // coordinate
  for (const VRKIPolyMesh* piece : pieces) largest = std::max(largest, GetLargestInPlan(*piece));
  lastDigits = 2e-14 * largest;

  std::vector<double> shortestSides;
  double shortestMean = VRKMathInfinite;
  double area = 0, rise = 0;  // doubled area, also times the slope
  for (const VRKIPolyMesh* piece : pieces) {
    double sum = 0, shortest = VRKMathInfinite;
    int nbSides = 0;
    for (const int t : piece->GetTriangleIterator()) {
      const std::array<VRKMathPoint, 3> p = piece->GetTrianglePositions(t);
      for (int k = 0; k < 3; ++k) {
        const VRKMathVector side = p[(k + 1) % 3] - p[k];
        const double length = std::hypot(side.x, side.y);
        if (!(length > 100 * lastDigits)) continue;  // upright
        shortest = std::min(shortest, length);
        sum += length;
        ++nbSides;
      }
      const VRKMathVector normal = VRKFacetDoubledArea(p);
      area += std::abs(normal.z);
      rise += std::min(std::hypot(normal.x, normal.y), kWall * std::abs(normal.z));
    }
    shortestSides.push_back(shortest);
    if (nbSides > 0) shortestMean = std::min(shortestMean, sum / nbSides);
  }
  // No ground is as steep on the whole, however many walls it has.
  isInDegrees = rise > kSteepGround * area;

  // Pieces that were joined before have chance sides, which say nothing. What a file could not tell apart
  // does, where it is far less than the sides of all pieces, and less than any of the piece that shows it.
  constexpr double kOfDigit = 1.5, kOfSides = 1e-3, kOfShortest = 0.5;
  double rounding = 0;
  for (std::size_t i = 0; i < pieces.size(); ++i)
    if (const double most = std::min(kOfSides * shortestMean, kOfShortest * shortestSides[i]);
        most < VRKMathInfinite)
      rounding = std::max(rounding, kOfDigit * GetDigit(*pieces[i], 16 * lastDigits, most / kOfDigit));
  double shortest = shortestSides.empty() ? VRKMathInfinite : *std::ranges::min_element(shortestSides);
  if (shortest == VRKMathInfinite) shortest = 0;
  near = std::max(lastDigits, 1e-5 * shortest);
  farthest = std::max({16 * lastDigits, 1e-3 * shortest, rounding});
  step = isInDegrees ? VRKMathInfinite : std::max(3e-3 * shortest, rounding);
}
