#pragma once

#include <algorithm>
#include <cmath>
#include <vector>

// The value that a share of all does not exceed; 0 without values. They change their order.
inline double GetQuantile(std::vector<double>& values, double share) {
  if (values.empty()) return 0;
  const auto place = values.begin() + static_cast<std::ptrdiff_t>(share * static_cast<double>(values.size()));
  std::nth_element(values.begin(), place, values.end());
  return *place;
}
inline double GetMedian(std::vector<double> values) {
  return GetQuantile(values, 0.5);
}
inline std::vector<double> GetDeviations(std::vector<double> values, double middle) {
  for (double& value : values) value = std::abs(value - middle);
  return values;
}
