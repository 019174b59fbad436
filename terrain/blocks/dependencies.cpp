/*
 * Answers which operators a run of a named one may pull in, from a fixed table that gives for each
 * its number of steps and the operators it runs directly. A work list starts with the requested
 * name, and each row found adds its own names until none is left. The table must stay without
 * cycles, since nothing checks whether a name was already followed.
 */
#include "blocks/dependencies.h"

#include <algorithm>
#include <array>
#include <string_view>
#include <vector>

namespace {

struct Entry {
  std::string_view name;
  int nbSteps;
  // The drop path row fills all five places; a sixth name needs a larger array.
  std::array<std::string_view, 5> runs;  // empty names at the end
};

// The implementations that an operator may create and run. There is no cycle.
constexpr Entry VRKPolyOperatorDependencyTable[] = {
    {"VRKPolyDropPathOnTerrainOperatorImpl",
     1,
     {"VRKPolySteepestSlopeOperatorImpl", "VRKPolyCriticalMorseIndexOperatorImpl", "VRKPolyRingOperatorImpl",
      "VRKPolyVertexSlopeOperator", "VRKPolyRidgeValleyOperatorImpl2"}},
    {"VRKPolyRidgeValleyGraphOperatorImpl", 3, {"VRKPolyDropPathOnTerrainOperatorImpl"}},
    {"VRKPolyRidgeValleyOperatorImpl2", 1, {"VRKPolySteepestSlopeOperatorImpl"}},
    {"VRKPolySteepestSlopeOperatorImpl", 1, {}},
    {"VRKPolyCriticalMorseIndexOperatorImpl", 1, {"VRKPolyRingOperatorImpl"}},
    {"VRKPolyCriticalMorseIndexOperatorImplGen", 1, {"VRKPolyRingOperatorImpl"}},
    {"VRKPolyRingOperatorImpl", 1, {}},
    {"VRKPolyVertexSlopeOperator", 1, {}},
    {"VRKPolyWatershedSegmentationOperatorImpl",
     11,
     {"VRKPolyDropPathOnTerrainOperatorImpl", "VRKPolyFlatAreaTilterImpl", "VRKPolyRingOperatorImpl",
      "VRKPolyCriticalMorseIndexOperatorImplGen"}},
    {"VRKPolyFlatAreaTilterImpl", 1, {}},
    {"VRKPolyVertexGradientOperatorImpl", 1, {}},
    {"VRKPolyBasinMergerOperatorImpl", 1, {"VRKPolyCriticalMorseIndexOperatorImplGen"}},
    {"VRKPolyLongestPathInBasinOperImpl", 1, {}},
    {"VRKPolyWatershedPathExtender", 1, {}},
};

}  // namespace

std::unordered_map<std::string, int> GetOperatorDependencyClosure(const std::string& name) {
  std::unordered_map<std::string, int> closure;
  // These views point into the caller's string or the table, which both outlast the call.
  std::vector<std::string_view> waiting{name};
  while (!waiting.empty()) {
    const std::string_view next = waiting.back();
    waiting.pop_back();
    const auto* const end = std::end(VRKPolyOperatorDependencyTable);
    const auto* const entry = std::find_if(std::begin(VRKPolyOperatorDependencyTable), end,
                                           [&](const Entry& e) { return e.name == next; });
    // Skips the empty places of a row, and ends at once with an empty map when the requested name
    // has no row.
    if (next.empty() || entry == end) continue;
    // A name reached twice keeps its first entry: the ridge valley graph reaches the steepest
    // slope operator through the drop path and again through VRKPolyRidgeValleyOperatorImpl2.
    closure.emplace(next, entry->nbSteps);
    waiting.insert(waiting.end(), entry->runs.begin(), entry->runs.end());
  }
  return closure;
}
