#pragma once

#include <span>
#include <vector>

#include "math/vector.h"

// Circles along one scan line of a digitised mesh: the line is split where its curvature ends a run and its
// direction turns, and one circle is fitted to each piece.
class VRKPolyScanLineCircleFitter {
 public:
  struct Circle {
    double radius;
    VRKMathPoint centre;
    VRKMathVector normal;
    double error;  // largest distance of the piece from the circle
  };

  explicit VRKPolyScanLineCircleFitter(std::span<const VRKMathPoint> points)
      : m_Points(points) {}  // borrowed, in order

  int Run();  // 0; 1 without points
  const std::vector<Circle>& GetResults() const { return m_Circles; }

 private:
  std::span<const VRKMathPoint> m_Points;
  std::vector<Circle> m_Circles;
};
