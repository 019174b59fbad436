#pragma once

#include <span>
#include <vector>

#include "math/vector.h"

// Places, from 0, of the points of a line that remain when all those are left out that stand in line with
// their neighbours to so many degrees. The first and the last point always remain.
std::vector<std::size_t> FindCorners(std::span<const VRKMathPoint> points, double aligned);
