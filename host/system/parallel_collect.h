#pragma once

#include <algorithm>
#include <cstddef>
#include <vector>

#include "system/parallel.h"

// Calls body(i, list) for first ≤ i < end on several threads; what the bodies append comes back as one list
// in the order of i, whatever the number of threads.
template <class T, class Body>
std::vector<T> VRKParallelCollect(int first, int end, Body&& body) {
  constexpr int kBlock = 1024;
  const int nbBlocks = end > first ? (end - first - 1) / kBlock + 1 : 0;
  std::vector<std::vector<T>> lists(static_cast<std::size_t>(nbBlocks));
  VRKParallelFor(0, nbBlocks, [&](int block) {
    const int start = first + block * kBlock, stop = std::min(end - start, kBlock) + start;
    for (int i = start; i < stop; ++i) body(i, lists[block]);
  });
  std::size_t size = 0;
  for (const std::vector<T>& list : lists) size += list.size();
  std::vector<T> result;
  result.reserve(size);
  for (const std::vector<T>& list : lists) result.insert(result.end(), list.begin(), list.end());
  return result;
}
