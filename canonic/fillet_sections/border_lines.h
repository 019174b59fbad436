#pragma once

#include <functional>
#include <span>
#include <vector>

#include "VRKPolyKDTree.h"

// Segments of lines, searched for the one nearest to a point.
class BorderLines {
 public:
  enum class Ends { Joined, Open };  // whether a segment leads from the last point of each line to its first
  explicit BorderLines(std::span<const std::vector<VRKMathPoint>> lines, Ends ends = Ends::Joined);
  BorderLines(const BorderLines&) = delete;
  BorderLines& operator=(const BorderLines&) = delete;

  struct Closest {
    double distance = VRKMathInfinite;  // stays so without an admitted segment or a finite point
    VRKMathPoint point;
    int segment = -1;  // the number of the one that the point lies on
  };
  // Segments are numbered from 0, line after line, each from its own point to the next.
  Closest GetClosest(const VRKMathPoint& p, const std::function<bool(int segment)>& isAdmitted = {}) const;

 private:
  std::vector<VRKMathPoint> m_Starts, m_Ends, m_Middles;
  double m_LongestHalf = 0;
  VRKPolyKDTree m_Tree;  // of the middles
};
