#pragma once

#include <optional>
#include <vector>

#include "mesh/mesh.h"

// How far points may lie off that were written with few digits or in single precision: what the piece with
// the coarsest numbers says.
class Rounding {
 public:
  // Looks for steps between numbers from `smallest` to `largest`.
  Rounding(const std::vector<const VRKIPolyMesh*>& pieces, double smallest, double largest);

  // By steps up to a length, no longer than the largest.
  double GetInPlan(double longest) const { return Get(m_InPlan, longest); }
  double GetOfHeights(double longest) const { return Get(m_OfHeights, longest); }

 private:
  struct Steps {
    std::optional<int> digit;  // power of ten
    double single;             // 0 unless all numbers are in single precision
  };

  static double Get(const std::vector<Steps>& steps, double longest);

  std::vector<Steps> m_InPlan, m_OfHeights;  // by piece
};
