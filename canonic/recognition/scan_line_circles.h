#pragma once

#include <span>
#include <vector>

#include "math/tolerance.h"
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

  // The points are borrowed, in order. The resolution is the smallest length that counts: lines whose ends
  // lie nearer are closed, and no circle has a radius below ten times of it.
  explicit VRKPolyScanLineCircleFitter(std::span<const VRKMathPoint> points,
                                       double resolution = VRKGetDefaultTolerance().GetResolution())
      : m_Points(points), m_Resolution(resolution) {}

  int Run();  // 0; 1 without points
  const std::vector<Circle>& GetResults() const { return m_Circles; }

 private:
  std::span<const VRKMathPoint> m_Points;
  double m_Resolution;
  std::vector<Circle> m_Circles;
};
