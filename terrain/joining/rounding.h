#pragma once

#include <optional>
#include <vector>

#include "mesh/mesh.h"

// How far points may lie off that were written with few digits or in single precision.
class Rounding {
 public:
  struct Step {                // from one number to the next
    std::optional<int> digit;  // power of ten
    double single;             // 0 unless all numbers are in single precision
  };

  // Looks for steps from `smallest` to `largest`.
  Rounding(const std::vector<const VRKIPolyMesh*>& pieces, double smallest, double largest);

  // By steps up to a length: of the coarsest piece, or of one.
  double GetInPlan(double longest) const;
  double GetInPlanOf(int piece, double longest) const {
    return m_InPlan.empty() ? 0 : GetReach(m_InPlan[piece], longest);
  }
  double GetInHeightOf(int piece, double longest) const {
    return m_InHeight.empty() ? 0 : GetReach(m_InHeight[piece], longest);
  }

 private:
  static double GetReach(const Step& step, double longest);

  std::vector<Step> m_InPlan, m_InHeight;  // by piece
};
