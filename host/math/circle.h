#pragma once

#include <optional>
#include <span>
#include <vector>

#include "../system/export.h"
#include "vector.h"

using VRKMathSetOfPoints = std::vector<VRKMathPoint>;

// Algebraic circle c3 (x² + y²) + c1 x + c2 y + c0 = 0 that fits the points best, c being a unit vector:
// exact for points on a circle. None when the points coincide or lie on a line, which rounding bends to a
// radius of more than 1e6 times their extent, or no real circle comes out. Give coordinates about the points'
// mean.
struct VRKMathCircle2D {
  VRKMathPoint2D centre;
  double radius = 0;
};
VRK_EXPORT std::optional<VRKMathCircle2D> VRKFitCircle(std::span<const VRKMathPoint2D> points);
// The same, when every point lies within the tolerance of it. None for a radius above 1e6. Points far off
// any circle are refused at little cost.
VRK_EXPORT std::optional<VRKMathCircle2D> VRKFindCircle(std::span<const VRKMathPoint2D> points,
                                                        double tolerance);

struct VRK_EXPORT VRKMathSetOfPointsND {
  struct Circle {
    double radius;
    VRKMathPoint centre;
    VRKMathVector direction1, direction2;  // orthonormal, in its plane
  };
  // The circle of all points: found when every point lies within the tolerance of its plane and of the
  // circle. None for fewer than three points, points on one line, or a radius above 1e6.
  static std::optional<Circle> FindCircle(std::span<const VRKMathPoint> points, double tolerance);
};
