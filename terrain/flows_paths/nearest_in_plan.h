#pragma once

#include <algorithm>

#include "math/tolerance.h"

// Which of several places is the nearest one, seen from above? Those above each other on a vertical wall are
// equally near, but for the last digits of their coordinates: of these the one with the least rank, such as
// its height, and else the first.
//
//   NearestInPlan nearest(rounding);
//   for (int v : vertices) if (nearest.Improves(distance(v), height(v))) found = v;
class NearestInPlan {
 public:
  explicit NearestInPlan(double rounding) : m_Rounding(rounding) {}
  // Whether this place is to be taken in place of all before it.
  bool Improves(double distance, double rank) {
    const bool isAlike = distance <= m_Shortest + m_Rounding;
    if (!isAlike || (distance >= m_Shortest - m_Rounding && rank >= m_Rank)) return false;
    m_Shortest = std::min(distance, m_Shortest);
    m_Rank = rank;
    return true;
  }

 private:
  double m_Rounding, m_Shortest = VRKMathInfinite, m_Rank = VRKMathInfinite;
};
