#pragma once

#include <span>

#include "math/vector.h"

// Of the open line through points in their order.
inline double GetLength(std::span<const VRKMathPoint> line) {
  double length = 0;
  for (std::size_t i = 1; i < line.size(); ++i) length += line[i - 1].DistanceTo(line[i]);
  return length;
}
