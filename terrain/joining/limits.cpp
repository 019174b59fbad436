#include "joining/limits.h"

#include <algorithm>
#include <cmath>

#include "math/box.h"
#include "mesh/facet_geometry.h"

namespace {

VRKMathBox GetBox(const std::vector<const VRKIPolyMesh*>& pieces) {  // of all triangles
  VRKMathBox box;
  for (const VRKIPolyMesh* piece : pieces)
    for (const int t : piece->GetTriangleIterator())
      for (const VRKMathPoint& p : piece->GetTrianglePositions(t)) box.AddInside(p);
  return box;
}

bool IsMultiple(double coordinate, int powerOfTen) {
  // Powers above 1 are exact, those below are not.
  static constexpr std::array kPowers{1e0, 1e1, 1e2,  1e3,  1e4,  1e5,  1e6,  1e7,
                                      1e8, 1e9, 1e10, 1e11, 1e12, 1e13, 1e14, 1e15};
  const double parts = powerOfTen < 0 ? coordinate * kPowers[-powerOfTen] : coordinate / kPowers[powerOfTen];
  return std::abs(parts - std::round(parts)) <= 4e-16 * std::abs(parts);
}

// The largest power of ten from one to another of which all these coordinates are multiples, as in a file
// with few digits; 0 when there is none.
double GetDigit(const VRKIPolyMesh& mesh, std::initializer_list<double VRKMathPoint::*> coordinates,
                double smallest, double largest) {
  const int lowest = static_cast<int>(std::max(-15.0, std::ceil(std::log10(smallest))));
  int power = static_cast<int>(std::min(15.0, std::floor(std::log10(largest))));
  if (power < lowest) return 0;
  for (const int t : mesh.GetTriangleIterator())
    for (const VRKMathPoint& p : mesh.GetTrianglePositions(t))
      for (const auto coordinate : coordinates)
        while (!IsMultiple(p.*coordinate, power))
          if (--power < lowest) return 0;
  return std::pow(10, power);
}

double GetShareOfShortSides(const VRKIPolyMesh& mesh, double length) {
  int nbSides = 0, nbShort = 0;
  for (const int t : mesh.GetTriangleIterator()) {
    const std::array<VRKMathPoint, 3> p = mesh.GetTrianglePositions(t);
    for (int k = 0; k < 3; ++k) {
      const VRKMathVector side = p[(k + 1) % 3] - p[k];
      nbSides += side.x != 0 || side.y != 0;
      nbShort += (side.x != 0 || side.y != 0) && std::hypot(side.x, side.y) <= length;
    }
  }
  return nbSides > 0 ? static_cast<double>(nbShort) / nbSides : 0;
}

constexpr double kOfDigit = 1.5;  // how far points may lie off that were rounded to it

// Seen from above. Hardly any side of the piece may be as short.
double GetRoundingInPlan(const VRKIPolyMesh& mesh, double smallest, double largest) {
  constexpr double kFew = 0.1;
  double digit = GetDigit(mesh, {&VRKMathPoint::x, &VRKMathPoint::y}, smallest, largest / kOfDigit);
  while (digit > smallest && GetShareOfShortSides(mesh, kOfDigit * digit) > kFew) digit /= 10;
  return digit > smallest ? kOfDigit * digit : 0;
}

double GetRoundingOfHeights(const VRKIPolyMesh& mesh, double smallest, double largest) {
  return kOfDigit * GetDigit(mesh, {&VRKMathPoint::z}, smallest, largest / kOfDigit);
}

}  // namespace

JoiningLimits::JoiningLimits(const std::vector<const VRKIPolyMesh*>& pieces) {
  constexpr double kSteepGround = 3, kWall = 100;  // slopes
  const VRKMathBox box = GetBox(pieces);
  const VRKMathPoint low = box.GetLowLimit(), high = box.GetHighLimit();
  const double farthestOut = std::max({-low.x, -low.y, high.x, high.y});
  lastDigits = 2e-14 * farthestOut;
  hair = 1e-9 * std::max(high.x - low.x, high.y - low.y) + 1e-12 * farthestOut;

  double shortest = VRKMathInfinite, shortestMean = VRKMathInfinite;  // side
  double area = 0, rise = 0;                                          // doubled area, also times the slope
  for (const VRKIPolyMesh* piece : pieces) {
    double sum = 0;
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
    if (nbSides > 0) shortestMean = std::min(shortestMean, sum / nbSides);
  }
  // No ground is as steep on the whole, however many walls it has.
  const bool isInDegrees = rise > kSteepGround * area;

  // Pieces that were joined before have chance sides, which say nothing. What a file could not tell apart
  // does, up to a small part of the sides.
  const double smallest = 16 * lastDigits, largest = 3e-3 * shortestMean;
  double inPlan = smallest, ofHeights = 0;
  if (shortest == VRKMathInfinite) shortest = 0;
  if (shortest > 0)
    for (const VRKIPolyMesh* piece : pieces) {
      inPlan = std::max(inPlan, GetRoundingInPlan(*piece, smallest, largest));
      ofHeights = std::max(ofHeights, GetRoundingOfHeights(*piece, smallest, largest));
    }
  near = std::max(lastDigits, 1e-5 * shortest);
  // Points where sides crossed beside walls lie a hair off.
  farthest = std::max({inPlan, 10 * hair, 1e-3 * shortest});
  step = std::max({3e-3 * shortest, inPlan, ofHeights});
  stepAtWalls = step;
  if (isInDegrees) {
    step = VRKMathInfinite;
    stepAtWalls = 1e-4 * (high.z - low.z);
  }
}
