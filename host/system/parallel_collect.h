#pragma once

#include <algorithm>
#include <cstddef>
#include <type_traits>
#include <vector>

#include "parallel.h"

// The results of body(first, end) for consecutive parts of a range, `size` numbers long but for the last one,
// in their order. What is made of them so does not depend on the number of threads, rounding included.
template <class Body>
auto VRKParallelByParts(int first, int end, int size, Body&& body) {
  std::vector<std::invoke_result_t<Body, int, int>> results(
      static_cast<std::size_t>(end > first ? (end - first - 1) / size + 1 : 0));
  VRKParallelFor(0, static_cast<int>(results.size()), [&](int part) {
    const int start = first + part * size;
    results[part] = body(start, std::min(end - start, size) + start);
  });
  return results;
}

// The results of body(item) for all items, in their order.
template <class Items, class Body>
auto VRKParallelEach(const Items& items, Body&& body) {
  using Result = std::invoke_result_t<Body, decltype(items[0])>;
  static_assert(!std::is_same_v<Result, bool>, "a vector packs several of these into one word");
  std::vector<Result> results(items.size());
  VRKParallelFor(0, static_cast<int>(items.size()), [&](int i) { results[i] = body(items[i]); });
  return results;
}

// Calls body(i, list) for first ≤ i < end on several threads; what the bodies append comes back as one list
// in the order of i, whatever the number of threads.
template <class T, class Body>
std::vector<T> VRKParallelCollect(int first, int end, Body&& body) {
  const std::vector<std::vector<T>> lists = VRKParallelByParts(first, end, 1024, [&](int start, int stop) {
    std::vector<T> list;
    for (int i = start; i < stop; ++i) body(i, list);
    return list;
  });
  std::size_t size = 0;
  for (const std::vector<T>& list : lists) size += list.size();
  std::vector<T> result;
  result.reserve(size);
  for (const std::vector<T>& list : lists) result.insert(result.end(), list.begin(), list.end());
  return result;
}
