#pragma once

#include <vector>

#include "mesh/curve.h"

// The vertices, in their order, that a curve keeps when those are left out that lie within the tolerance of
// the straights between the kept ones (Douglas and Peucker 1973). Its ends always stay; of a closed curve
// those that lie farthest out.
std::vector<int> FindCornersOfCurve(const VRKIPolyCurve& curve, double tolerance);
