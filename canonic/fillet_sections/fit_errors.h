/*
 * Sums up how well a form fits in one pass over the points, with the caller's function giving each
 * distance, which must not be negative.
 */
#pragma once

#include <algorithm>
#include <cmath>
#include <span>

#include "math/vector.h"

// Distances of points from a form fitted to them.
struct FitErrors {
  double largest = 0, mean = 0, rootMeanSquare = 0, deviation = 0;

  template <class Distance>
  static FitErrors Measure(std::span<const VRKMathPoint> points, Distance&& distance) {
    FitErrors errors;
    double sum = 0, squares = 0;
    for (const VRKMathPoint& p : points) {
      const double error = distance(p);
      errors.largest = std::max(errors.largest, error);
      sum += error;
      squares += error * error;
    }
    // At least 1, so that no points give zeros.
    const auto count = static_cast<double>(std::max<std::size_t>(points.size(), 1));
    errors.mean = sum / count;
    errors.rootMeanSquare = std::sqrt(squares / count);
    // Errors 1 and 3 give 5 − 2² = 1. For equal errors rounding may turn the difference slightly
    // negative, and the root would be NaN.
    errors.deviation = std::sqrt(std::abs(squares / count - errors.mean * errors.mean));
    return errors;
  }
};
