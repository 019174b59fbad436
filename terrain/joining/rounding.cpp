#include "joining/rounding.h"

#include <algorithm>
#include <cmath>
#include <optional>

#include "mesh/facet_geometry.h"
#include "system/parallel_collect.h"

namespace {

bool IsMultiple(double coordinate, int powerOfTen) {
  // Powers above 1 are exact, those below are not.
  static constexpr std::array kPowers{1e0, 1e1, 1e2,  1e3,  1e4,  1e5,  1e6,  1e7,
                                      1e8, 1e9, 1e10, 1e11, 1e12, 1e13, 1e14, 1e15};
  const double parts = powerOfTen < 0 ? coordinate * kPowers[-powerOfTen] : coordinate / kPowers[powerOfTen];
  return std::abs(parts - std::round(parts)) <= 4e-16 * std::abs(parts);
}

bool IsLevelOrUpright(const std::array<VRKMathPoint, 3>& triangle) {
  const VRKMathVector normal = VRKFacetDoubledArea(triangle);
  return normal.z == 0 || (normal.x == 0 && normal.y == 0);
}

enum class Coordinates { InPlan, Heights };

// The largest power of ten from `lowest` to `highest` of which all these coordinates are multiples, as in a
// file with few digits. Level ground and its walls say nothing of how heights were rounded.
std::optional<int> FindDigit(const VRKIPolyMesh& mesh, Coordinates coordinates, int lowest, int highest) {
  int power = highest;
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
      if (--power < lowest) return std::nullopt;
  }
  return hasAny ? std::optional(power) : std::nullopt;
}

double GetReach(int digit) {
  return 1.5 * std::pow(10, digit);
}

// Numbers rounder than the highest digit may as well be exact: then a tenth of it counts.
double GetRounding(std::optional<int> digit, int highest) {
  if (!digit) return 0;
  return GetReach(*digit <= highest ? *digit : highest - 1);
}

}  // namespace

Rounding FindRounding(const std::vector<const VRKIPolyMesh*>& pieces, double smallest, double largest) {
  Rounding rounding;
  if (!(smallest < largest)) return rounding;
  const int lowest = static_cast<int>(std::max(-15.0, std::ceil(std::log10(smallest)))),
            highest = static_cast<int>(std::min(14.0, std::floor(std::log10(largest))));
  if (highest < lowest) return rounding;
  const auto find = [&](const VRKIPolyMesh* mesh) {
    const auto get = [&](Coordinates coordinates) {
      return GetRounding(FindDigit(*mesh, coordinates, lowest, highest + 1), highest);
    };
    return Rounding{get(Coordinates::InPlan), get(Coordinates::Heights)};
  };
  for (const auto& [inPlan, ofHeights] : VRKParallelEach(pieces, find)) {
    rounding.inPlan = std::max(rounding.inPlan, inPlan);
    rounding.ofHeights = std::max(rounding.ofHeights, ofHeights);
  }
  return rounding;
}
