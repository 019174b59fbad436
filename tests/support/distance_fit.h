#pragma once

#include <span>

#include "math/vector.h"

namespace support {

// Cylinder with the least sum of squared true distances, by Eigen's own Levenberg–Marquardt solver: a second
// opinion for tests and benchmarks. Starts from the values given.
void FitCylinderToDistances(std::span<const VRKMathPoint> points, VRKMathPoint& point, VRKMathVector& axis,
                            double& radius);

}  // namespace support
