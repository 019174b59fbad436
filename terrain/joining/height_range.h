#pragma once

#include <algorithm>

#include "math/tolerance.h"

// From the lowest to the highest point of what stands above one place of the plan. Empty at first.
struct HeightRange {
  double low = VRKMathInfinite, high = -VRKMathInfinite;

  void Add(const HeightRange& other) {
    low = std::min(low, other.low);
    high = std::max(high, other.high);
  }
  void Add(double z) { Add({z, z}); }
  bool Touches(const HeightRange& other, double apart) const {
    return std::max(low - other.high, other.low - high) <= apart;
  }
  bool IsEmpty() const { return low > high; }
};
