#pragma once

#include <optional>
#include <span>
#include <vector>

#include "math/vector.h"
#include "system/export.h"

using VRKMathSetOfPoints = std::vector<VRKMathPoint>;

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
