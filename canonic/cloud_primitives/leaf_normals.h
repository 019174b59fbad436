#pragma once

#include <span>
#include <vector>

#include "math/vector.h"

// Divides the cloud into small cubes and each of these into planes, whose normals their points take. Unit
// vectors of either sign; zero for a point whose coordinates are not numbers, and where no plane fits.
std::vector<VRKMathVector> ComputeNormalsWithRANSAC(std::span<const VRKMathPoint> points);
