#pragma once

#include <optional>

#include "fillet_sections/fit_errors.h"
#include "math/plane.h"

// The circle that fits points best, seen along the normal of a plane. Its centre lies in the plane; the
// errors are distances from the circle across the normal.
struct VRKPolyP2D_ConicFit2D {
  VRKMathPoint centre;
  double radius = 0;
  FitErrors errors;

  // None when the points coincide or lie on a line.
  static std::optional<VRKPolyP2D_ConicFit2D> Fit(std::span<const VRKMathPoint> points,
                                                  const VRKMathPlane& plane);
};
