#pragma once

#include "kernels/form_fits.h"

// Revolves the circle that fits the profile of the points, their distances and heights about an axis, which
// is a unit vector. None when the profile is straight.
std::optional<TorusValues> StartTorusFromProfile(std::span<const VRKMathPoint> points,
                                                 const VRKMathPoint& axisPoint, const VRKMathVector& axis);
