#pragma once

#include <algorithm>
#include <cmath>
#include <limits>

// Callers give limits in round numbers, and heights and slopes that are as large may seem to be a little
// smaller or larger: 300.7 − 300.4 is no 0.3. Here the last digits decide nothing.

// Between two heights, without sign; the limit itself when only their last digits keep them off it. Heights
// that fit into single precision are taken for rounded to it, unless they are whole numbers.
inline double GetDifference(double low, double high, double limit) {
  const auto isSingle = [](double height) { return static_cast<float>(height) == height; };
  const auto isWhole = [](double height) { return std::trunc(height) == height; };
  const bool areRounded = isSingle(low) && isSingle(high) && !(isWhole(low) && isWhole(high));
  const double lastDigit =
      areRounded ? std::numeric_limits<float>::epsilon() : std::numeric_limits<double>::epsilon();
  const double rounding = 2 * lastDigit * std::max(std::abs(low), std::abs(high));
  const double difference = std::abs(high - low);
  // Equal heights differ by less than the smallest limit.
  return std::abs(difference - limit) <= std::min(rounding, limit / 2) ? limit : difference;
}

// How much of itself a slope may be off: that of a ramp of 2 % between heights of 300 in single precision.
inline constexpr double kSlopeRounding = 1e-3;
