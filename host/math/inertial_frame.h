#pragma once

#include <array>
#include <optional>
#include <span>

#include "vector.h"

// Centroid and principal axes of a point set, right-handed, the direction of the largest variance first.
struct InertialFrame {
  VRKMathPoint centroid;
  std::array<double, 3> variances;
  std::array<VRKMathVector, 3> axes;
};

// None without points.
VRK_EXPORT std::optional<InertialFrame> InertialFrame_P(std::span<const VRKMathPoint> points);
