#pragma once

#include <algorithm>
#include <span>
#include <vector>

#include "system/parallel.h"

inline constexpr int kNbIntersectors = 16;  // copies of one, for as many threads

// What cut(intersector, i) gives for 0 ≤ i < count, on several threads, each with an intersector of its own.
template <class Intersector, class Cut>
auto CutInParallel(std::vector<Intersector>& intersectors, int count, Cut&& cut) {
  constexpr int kFewestCuts = 16;  // a thread is worth starting for
  std::vector<decltype(cut(intersectors[0], 0))> results(static_cast<std::size_t>(count));
  const int nbParts = std::min(static_cast<int>(intersectors.size()), count / kFewestCuts + 1);
  VRKParallelFor(0, nbParts, [&](int part) {
    for (int i = part; i < count; i += nbParts) results[i] = cut(intersectors[part], i);
  });
  return results;
}
