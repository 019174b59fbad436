#include "joining/limits.h"

#include <algorithm>
#include <cmath>

#include "math/box.h"
#include "mesh/facet_geometry.h"
#include "system/parallel.h"

namespace {

using Pieces = std::vector<const VRKIPolyMesh*>;

template <class Measure>
auto MeasureEach(const Pieces& pieces, const Measure& measure) {
  std::vector<std::invoke_result_t<Measure, const VRKIPolyMesh&>> results(pieces.size());
  VRKParallelFor(0, static_cast<int>(pieces.size()), [&](int i) { results[i] = measure(*pieces[i]); });
  return results;
}

VRKMathBox GetBox(const VRKIPolyMesh& mesh) {  // of the triangles
  VRKMathBox box;
  for (const int t : mesh.GetTriangleIterator())
    for (const VRKMathPoint& p : mesh.GetTrianglePositions(t)) box.AddInside(p);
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

struct Sides {  // seen from above
  double shortest = VRKMathInfinite, sum = 0;
  int count = 0;
  double area = 0, rise = 0;  // of the triangles: doubled area, also times the slope
};

Sides MeasureSides(const VRKIPolyMesh& mesh, double rounding) {
  constexpr double kWall = 100;  // slope
  Sides sides;
  for (const int t : mesh.GetTriangleIterator()) {
    const std::array<VRKMathPoint, 3> p = mesh.GetTrianglePositions(t);
    for (int k = 0; k < 3; ++k) {
      const VRKMathVector side = p[(k + 1) % 3] - p[k];
      const double length = std::hypot(side.x, side.y);
      if (!(length > rounding)) continue;  // upright
      sides.shortest = std::min(sides.shortest, length);
      sides.sum += length;
      ++sides.count;
    }
    const VRKMathVector normal = VRKFacetDoubledArea(p);
    sides.area += std::abs(normal.z);
    sides.rise += std::min(std::hypot(normal.x, normal.y), kWall * std::abs(normal.z));
  }
  return sides;
}

}  // namespace

JoiningLimits::JoiningLimits(const Pieces& pieces) {
  VRKMathBox box;
  for (const VRKMathBox& ofPiece : MeasureEach(pieces, GetBox)) box.AddInside(ofPiece);
  const VRKMathPoint low = box.GetLowLimit(), high = box.GetHighLimit();
  const double farthestOut = std::max({-low.x, -low.y, high.x, high.y});
  lastDigits = 2e-14 * farthestOut;
  hair = 1e-9 * std::max(high.x - low.x, high.y - low.y) + 1e-12 * farthestOut;

  double shortest = VRKMathInfinite, shortestMean = VRKMathInfinite, area = 0, rise = 0;
  const auto measureSides = [&](const VRKIPolyMesh& mesh) { return MeasureSides(mesh, 100 * lastDigits); };
  for (const Sides& sides : MeasureEach(pieces, measureSides)) {
    shortest = std::min(shortest, sides.shortest);
    if (sides.count > 0) shortestMean = std::min(shortestMean, sides.sum / sides.count);
    area += sides.area;
    rise += sides.rise;
  }
  if (shortest == VRKMathInfinite) shortest = shortestMean = 0;
  near = std::max(lastDigits, 1e-5 * shortest);
  // Points where sides crossed beside walls lie a hair off.
  farthest = std::max({16 * lastDigits, 10 * hair, 1e-3 * shortest});
  step = 3e-3 * shortest;

  // Pieces that were joined before have chance sides, which say nothing. What a file could not tell apart
  // does, up to a small part of the sides.
  const double smallest = 16 * lastDigits, largest = 3e-3 * shortestMean;
  if (largest > smallest) {
    const auto getRounding = [&](const VRKIPolyMesh& mesh) {
      return std::pair(GetRoundingInPlan(mesh, smallest, largest),
                       GetRoundingOfHeights(mesh, smallest, largest));
    };
    for (const auto& [inPlan, ofHeights] : MeasureEach(pieces, getRounding)) {
      farthest = std::max(farthest, inPlan);
      step = std::max(step, ofHeights);
    }
  }
  step = stepAtWalls = std::max(step, farthest);

  constexpr double kSteepGround = 3;  // slope: no ground is as steep on the whole, however many walls it has
  if (rise > kSteepGround * area) {   // in degrees
    step = VRKMathInfinite;
    stepAtWalls = 1e-4 * (high.z - low.z);
  }
}
