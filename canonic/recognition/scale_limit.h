#pragma once

#include <algorithm>

// Limits of length suit faces and curves of 10 to 1000 mm. On smaller and larger ones they shrink and grow
// with the diagonal of the box.
//
// Of a face whose model is known, large ones have larger limits, whatever the model, which may be a whole
// machine. Small ones have smaller limits only when the model is small: corners are rounded alike all over
// it.
inline double ScaleLimit(double faceDiagonal, double modelDiagonal, double limit) {
  return limit * std::min(modelDiagonal / 10, std::max(1.0, faceDiagonal / 1000));
}
inline double ScaleLimit(double diagonal, double limit) {
  return ScaleLimit(diagonal, diagonal, limit);
}
