#pragma once

#include <optional>
#include <span>

#include "kernels/form_fits.h"

// The sphere a4 |p|² + (a1, a2, a3)·p + a0 = 0 that fits points best, a being a unit vector: needs no start
// and is exact for points on a sphere. None when no real sphere comes out, or one that is flat over the
// points.
std::optional<SphereValues> FitAlgebraicSphere(std::span<const VRKMathPoint> points);
