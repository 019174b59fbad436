#include "joining/rounding.h"

#include <algorithm>
#include <cmath>
#include <limits>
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

// The step from one number to the next in single precision, where it is widest; 0 if not all are such
// numbers.
double FindSingleStep(const VRKIPolyMesh& mesh, Coordinates coordinates) {
  float farthest = 0;
  const auto isSingle = [&](double coordinate) {
    const float single = static_cast<float>(coordinate);
    farthest = std::max(farthest, std::abs(single));
    return single == coordinate;
  };
  for (const int t : mesh.GetTriangleIterator())
    for (const VRKMathPoint& p : mesh.GetTrianglePositions(t))
      if (!(coordinates == Coordinates::Heights ? isSingle(p.z) : isSingle(p.x) && isSingle(p.y))) return 0;
  return std::nextafter(farthest, std::numeric_limits<float>::infinity()) - farthest;
}

int GetHighestDigit(double longest) {
  return static_cast<int>(std::min(14.0, std::floor(std::log10(longest))));
}

}  // namespace

Rounding::Rounding(const std::vector<const VRKIPolyMesh*>& pieces, double smallest, double largest) {
  if (!(smallest < largest)) return;
  const int lowest = static_cast<int>(std::max(-15.0, std::ceil(std::log10(smallest)))),
            highest = GetHighestDigit(largest);
  if (highest < lowest) return;
  const auto findSteps = [&](Coordinates coordinates) {
    return VRKParallelEach(pieces, [&](const VRKIPolyMesh* mesh) {
      return Steps{FindDigit(*mesh, coordinates, lowest, highest + 1), FindSingleStep(*mesh, coordinates)};
    });
  };
  m_InPlan = findSteps(Coordinates::InPlan);
  m_OfHeights = findSteps(Coordinates::Heights);
}

double Rounding::Get(const std::vector<Steps>& steps, double longest) {
  constexpr double kReach = 1.5;  // steps: what is one may be rounded either way
  double step = 0;
  for (const auto& [digit, single] : steps) {
    if (single <= longest) step = std::max(step, single);
    if (!digit) continue;
    // Numbers rounder than the highest digit may as well be exact: then a tenth of it counts.
    const int highest = GetHighestDigit(longest);
    step = std::max(step, std::pow(10, *digit <= highest ? *digit : highest - 1));
  }
  return kReach * step;
}
