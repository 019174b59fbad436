#pragma once

#include <optional>
#include <span>

#include "kernels/imposed_fits.h"

// The torus of a bend whose points go on along the straight pipes at its ends. Within the tolerance of a scan
// rows of these join the bend, and a torus fitted to all of them is far too wide. So it is fitted together
// with the two cylinders that are tangent to it, from a torus that is roughly right; imposed values stay.
// None where that is no nearer to the points than the given torus, but for chance.
std::optional<TorusValues> FitBendBetweenPipes(std::span<const VRKMathPoint> points,
                                               const ImposedTorus& imposed, const TorusValues& torus);
