#pragma once

#include <cstddef>
#include <vector>

// A few of many values tell soon enough what does not fit, and often all that there is to know.

// Every so many of them, from the first on.
template <class Values>
auto TakeEvery(std::size_t step, const Values& values) {
  std::vector<typename Values::value_type> taken;
  taken.reserve(values.size() / step + 1);
  for (std::size_t i = 0; i < values.size(); i += step) taken.push_back(values[i]);
  return taken;
}

// At most so many of them, evenly spread: all where there are fewer.
template <class Values>
auto TakeAtMost(std::size_t count, const Values& values) {
  return TakeEvery(1 + values.size() / count, values);
}
