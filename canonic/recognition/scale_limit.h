#pragma once

#include <algorithm>

// Limits of length suit faces and curves of 10 to 1000 mm. On smaller and larger ones they shrink and grow
// with the diagonal of the box.
inline double ScaleLimit(double diagonal, double limit) {
  return limit * std::min(diagonal / 10, std::max(1.0, diagonal / 1000));
}
