#pragma once

#include <span>

#include "math/vector.h"

// The direction most nearly perpendicular to all normals: the axis, when they are those of a cylinder.
VRKMathVector FindAxisAcross(std::span<const VRKMathVector> normals);
