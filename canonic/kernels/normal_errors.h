#pragma once

#include <algorithm>
#include <cmath>

// What normally distributed errors of points come to, in their standard deviations.

// A tolerance for each point, where a share of them may be missed: one in 370 is farther off. That of evenly
// spread errors, as rounding makes them, holds all.
inline constexpr double kTolerancePerDeviation = 3;

// The largest of so many, where none may be missed. The chance that one is larger than t is below exp(-t²/2)
// (Chernoff 1952), and that any is, at most so many times that: here one in twenty.
inline double GetLargestError(double count) {
  constexpr double kRisk = 0.05;
  return std::sqrt(2 * std::log(std::max(count, 1.0) / kRisk));
}
