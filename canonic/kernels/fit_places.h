#pragma once

#include <Eigen/Dense>
#include <vector>

#include "math/vector.h"

// What fits ask of a point set (kernels/fit_points.h): |weights · e|² is the sum of the squared residuals over
// all points, e being the residuals at the places. Without weights the places are the points themselves.
struct FitPlaces {
  std::vector<VRKMathPoint> positions;
  Eigen::MatrixXd weights;
  Eigen::MatrixXd factor;  // from which the weights of more points are made
};
