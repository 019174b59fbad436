#pragma once

#include <optional>

#include "kernels/fit_points.h"

// The quadric (p, 1)ᵀ M (p, 1) = 0 that fits points best, the coefficients of its six monomials of degree 2
// being a unit vector: needs no start and is exact for points on a quadric. Coordinates are those of
// FitPoints::Transform. None when the points lie in one plane.
std::optional<Eigen::Matrix4d> FitAlgebraicQuadric(const FitPoints& points);
