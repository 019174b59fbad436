#pragma once

#include <optional>

#include "growth/revolution_axes.h"
#include "kernels/form_fits.h"

// The torus nearest to the points of a surface, from its axes of revolution and from how it bends.
std::optional<TorusValues> FitTorusOfSurface(std::span<const VRKMathPoint> points,
                                             std::span<const SurfacePoint> surface,
                                             int iterationLimit = kIterationLimit);
