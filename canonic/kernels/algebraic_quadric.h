#pragma once

#include <optional>

#include "kernels/fit_points.h"
#include "math/inertial_frame.h"
#include "math/matrix.h"

// The quadric (p, 1)ᵀ M (p, 1) = 0 that fits points best, the coefficients of its six monomials of degree 2
// being a unit vector: needs no start and is exact for points on a quadric. Coordinates are those of
// FitPoints::Transform. None when the points lie in one plane.
std::optional<Eigen::Matrix4d> FitAlgebraicQuadric(const FitPoints& points);

// The points lie in one plane, or coincide.
inline bool IsFlat(const InertialFrame& frame) {
  return !(frame.variances[2] > 1e-14 * frame.variances[0]);
}
