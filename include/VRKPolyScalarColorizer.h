#pragma once

#include <array>
#include <map>
#include <vector>

#include "../host/system/export.h"

// Colours for one number per element, from blue through green and yellow to red. They follow the rank of a
// value among the distinct ones, so that they spread evenly whatever the distribution; the highest of n
// stands at (n - 1) / n of the scale. Values that differ by rounding only, a billionth of the largest, get
// equal colours. Values that may mark missing data count as the largest only among themselves: those from
// 999,999,999 on, and a whole number from 999 on that is 100,000 times as large as all others or more.
//
//   VRKPolyScalarColorizer colours(curvatureOfVertex);
//   colours.Run();
//   auto [red, green, blue] = colours.Get(vertex);   // each from 0 to 1
class VRK_EXPORT VRKPolyScalarColorizer {
 public:
  explicit VRKPolyScalarColorizer(const std::map<int, double>& values);

  void Run();
  std::array<double, 3> Get(int element) const;  // throws std::out_of_range for an element without a value

 private:
  std::map<int, double> _Values;  // after Run: rank / number of distinct values
  std::vector<std::array<double, 3>> _ColorTable;
};
