#pragma once

#include <span>
#include <vector>

#include "../system/export.h"
#include "vector.h"

VRK_EXPORT double GetPolylineLength(std::span<const VRKMathPoint> line);  // from the first point to the last

// Points at nearly equal steps, about as many as wanted, the given ones included.
VRK_EXPORT std::vector<VRKMathPoint> ResamplePolyline(std::span<const VRKMathPoint> line, int nbWanted);
