#include "joining/limits.h"

#include <algorithm>
#include <cmath>
#include <limits>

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

constexpr int kNone = std::numeric_limits<int>::min();

bool IsLevelOrUpright(const std::array<VRKMathPoint, 3>& triangle) {
  const VRKMathVector normal = VRKFacetDoubledArea(triangle);
  return normal.z == 0 || (normal.x == 0 && normal.y == 0);
}

enum class Coordinates { InPlan, Heights };

// The largest power of ten from `lowest` to `highest` of which all these coordinates are multiples, as in a
// file with few digits. Rounder ones may as well be exact: then a tenth of `highest` counts. Level ground and
// its walls say nothing of how heights were rounded.
int FindDigit(const VRKIPolyMesh& mesh, Coordinates coordinates, int lowest, int highest) {
  int power = highest + 1;
  bool hasAny = false;
  for (const int t : mesh.GetTriangleIterator()) {
    const std::array<VRKMathPoint, 3> corners = mesh.GetTrianglePositions(t);
    if (coordinates == Coordinates::Heights && IsLevelOrUpright(corners)) continue;
    hasAny = true;
    const auto areMultiples = [&](const VRKMathPoint& p) {
      return coordinates == Coordinates::Heights ? IsMultiple(p.z, power)
                                                 : IsMultiple(p.x, power) && IsMultiple(p.y, power);
    };
    while (!std::ranges::all_of(corners, areMultiples))
      if (--power < lowest) return kNone;
  }
  if (!hasAny) return kNone;
  return power <= highest ? power : highest - 1;
}

double GetShareOfShortSides(const VRKIPolyMesh& mesh, double length) {
  int nbSides = 0, nbShort = 0;
  for (const int t : mesh.GetTriangleIterator()) {
    const std::array<VRKMathPoint, 3> p = mesh.GetTrianglePositions(t);
    for (int k = 0; k < 3; ++k) {
      ++nbSides;
      nbShort += p[k].DistanceTo(p[(k + 1) % 3]) <= length;
    }
  }
  return nbSides > 0 ? static_cast<double>(nbShort) / nbSides : 0;
}

double GetRounding(int digit) {  // how far points may lie off that were rounded to it
  return digit == kNone ? 0 : 1.5 * std::pow(10, digit);
}

// The largest digit up to `highest` that is small beside the details of a piece: its walls, too, may be low.
int LimitToDetails(const VRKIPolyMesh& mesh, int lowest, int highest) {
  constexpr double kSmall = 1. / 3, kFew = 0.1;
  while (highest >= lowest && GetShareOfShortSides(mesh, GetRounding(highest) / kSmall) > kFew) --highest;
  return highest;
}

struct Rounding {
  double inPlan = 0, ofHeights = 0;
};

// Of the piece with the fewest digits. No more counts than what is small in all pieces.
Rounding FindRounding(const Pieces& pieces, double smallest, double largest) {
  Rounding rounding;
  if (!(smallest < largest)) return rounding;
  const int lowest = static_cast<int>(std::max(-15.0, std::ceil(std::log10(smallest))));
  int highest = static_cast<int>(std::min(14.0, std::floor(std::log10(largest))));
  const auto limit = [&](const VRKIPolyMesh& mesh) { return LimitToDetails(mesh, lowest, highest); };
  highest = std::ranges::min(MeasureEach(pieces, limit));
  if (highest < lowest) return rounding;
  const auto find = [&](const VRKIPolyMesh& mesh) {
    return Rounding{GetRounding(FindDigit(mesh, Coordinates::InPlan, lowest, highest)),
                    GetRounding(FindDigit(mesh, Coordinates::Heights, lowest, highest))};
  };
  for (const auto& [inPlan, ofHeights] : MeasureEach(pieces, find))
    rounding = {std::max(rounding.inPlan, inPlan), std::max(rounding.ofHeights, ofHeights)};
  return rounding;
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
  const Rounding rounding = FindRounding(pieces, 16 * lastDigits, 7e-3 * shortestMean);
  farthest = std::max(farthest, rounding.inPlan);
  step = std::max({step, farthest, rounding.ofHeights});
  stepAtWalls = farthest;

  constexpr double kSteepGround = 3;  // slope: no ground is as steep on the whole, however many walls it has
  if (rise > kSteepGround * area) {   // in degrees
    step = VRKMathInfinite;
    stepAtWalls = 1e-4 * (high.z - low.z);
  }
}
