#pragma once

#include <optional>
#include <span>

#include "math/inertial_frame.h"
#include "math/matrix.h"

// A surface near its middle: the height over the mean plane of its points as a quadratic function.
struct HeightFunction {
  InertialFrame frame;
  double scale = 1;                     // the coordinates count in it, so that all are of the size of 1
  Eigen::Matrix<double, 6, 1> factors;  // of x²/2, xy, y²/2, x, y, 1

  double GetHeight(const VRKMathPoint& q) const;  // over the surface, along the normal of the plane
};

// None for fewer than six points, or when all are equal.
std::optional<HeightFunction> FitHeightFunction(std::span<const VRKMathPoint> points);
