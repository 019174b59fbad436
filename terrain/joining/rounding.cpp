/*
 * Finds for each piece the coarsest power of ten that all its coordinates are multiples of or,
 * failing that, whether they are in single precision. Plan and heights are judged apart. Pieces
 * whose heights give no step then take the coarsest one of the others that fits them, so this has
 * to wait for the first search. GetReach turns a step into a distance, limited by the length that
 * its caller asks for.
 */
#include "joining/rounding.h"

#include <algorithm>
#include <cmath>
#include <functional>
#include <limits>
#include <optional>

#include "mesh/facet_geometry.h"
#include "system/parallel_collect.h"

namespace {

// The power must lie from −15 to 15. The tolerance grows with the number, as the rounding of
// doubles does: 12.34 passes for −2, but not for −1, where 123.4 is left. Zero passes for all
// powers.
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

enum class Coordinates { InPlan, Heights, SlopingHeights };

// Whether isFine(number) holds for all these coordinates.
template <class IsFine>
bool AreAll(const VRKIPolyMesh& mesh, Coordinates coordinates, IsFine&& isFine) {
  for (const int t : mesh.GetTriangleIterator()) {
    const std::array<VRKMathPoint, 3> corners = mesh.GetTrianglePositions(t);
    if (coordinates == Coordinates::SlopingHeights && IsLevelOrUpright(corners)) continue;
    for (const VRKMathPoint& p : corners)
      if (!(coordinates == Coordinates::InPlan ? isFine(p.x) && isFine(p.y) : isFine(p.z))) return false;
  }
  return true;
}

// None for a piece that says nothing.
Rounding::Step FindStep(const VRKIPolyMesh& mesh, Coordinates coordinates, int lowest, int highest) {
  bool hasAny = false;
  int power = highest;
  const bool hasFewDigits = AreAll(mesh, coordinates, [&](double number) {
    hasAny = true;
    // The power only falls, as earlier numbers fit finer ones, too: from 2, 300 leaves it, 250
    // lowers it to 1 and 0.5 to −1.
    while (!IsMultiple(number, power))
      if (--power < lowest) return false;
    return true;
  });
  if (!hasAny) return {};
  if (hasFewDigits) return {power, 0};
  float farthest = 0;
  const bool isSingle = AreAll(mesh, coordinates, [&](double number) {
    const float single = static_cast<float>(number);
    farthest = std::max(farthest, std::abs(single));
    return single == number;
  });
  // Singles lie farther apart the larger they are, so the farthest coordinate decides: near 1000
  // the gap is about 0.00006, near 100000 about 0.008.
  return {{}, isSingle ? std::nextafter(farthest, std::numeric_limits<float>::infinity()) - farthest : 0};
}

double GetLength(const Rounding::Step& step) {
  return step.digit ? std::pow(10, *step.digit) : step.single;
}

// The coarsest of several steps that all heights of a piece fit.
Rounding::Step FindFittingStep(const VRKIPolyMesh& mesh, const std::vector<Rounding::Step>& steps) {
  // Starts with a length of 0, so that steps of pieces without any are passed over.
  Rounding::Step coarsest{};
  for (const Rounding::Step& step : steps)
    if (GetLength(step) > GetLength(coarsest) && AreAll(mesh, Coordinates::Heights, [&](double number) {
          return step.digit ? IsMultiple(number, *step.digit) : static_cast<float>(number) == number;
        }))
      coarsest = step;
  return coarsest;
}

// At most 14, since the search goes one power higher and the table ends at 15.
int GetHighestDigit(double longest) {
  return static_cast<int>(std::min(14.0, std::floor(std::log10(longest))));
}

}  // namespace

Rounding::Rounding(const std::vector<const VRKIPolyMesh*>& pieces, double smallest, double largest) {
  if (!(smallest < largest)) return;
  // From 0.002 to 50 these are −2 and 1: steps of 0.01 to 10.
  const int lowest = static_cast<int>(std::max(-15.0, std::ceil(std::log10(smallest)))),
            highest = GetHighestDigit(largest);
  if (highest < lowest) return;
  const auto findSteps = [&](Coordinates coordinates) {
    return VRKParallelEach(
        pieces, [&](const VRKIPolyMesh* mesh) { return FindStep(*mesh, coordinates, lowest, highest + 1); });
  };
  m_InPlan = findSteps(Coordinates::InPlan);
  m_InHeight = findSteps(Coordinates::SlopingHeights);
  // Level ground and its walls say nothing of how heights were rounded: they may be as coarse as others.
  std::vector<Step> known = m_InHeight;
  std::ranges::sort(known, std::greater{}, GetLength);
  const auto end = std::ranges::unique(known, {}, GetLength).begin();
  known.erase(end, known.end());
  // Each task writes its own entry and reads the copy only, so the order of pieces does not
  // matter.
  VRKParallelFor(0, static_cast<int>(pieces.size()), [&](int i) {
    if (GetLength(m_InHeight[i]) == 0) m_InHeight[i] = FindFittingStep(*pieces[i], known);
  });
}

double Rounding::GetReach(const Step& step, double longest) {
  constexpr double kReach = 1.5;  // steps
  if (!step.digit) return step.single <= longest ? kReach * step.single : 0;
  // Numbers rounder than the highest digit may as well be exact: then a tenth of it counts.
  const int highest = GetHighestDigit(longest);
  // For a longest step of 5 the highest digit is 0: a digit of −2 gives 0.015 and 0 gives 1.5, but
  // 1 gives 0.15.
  return kReach * std::pow(10, *step.digit <= highest ? *step.digit : highest - 1);
}

double Rounding::GetInPlan(double longest) const {
  double reach = 0;
  for (const Step& step : m_InPlan) reach = std::max(reach, GetReach(step, longest));
  return reach;
}
