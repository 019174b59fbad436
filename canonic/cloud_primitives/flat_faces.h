#pragma once

#include <span>

#include "kernels/canonic_form.h"

// Whether points on a cylinder rather stand on one or two flat faces that run along it, such as those of a
// beam or a square post: most lie nearer to these.
bool AreRatherOfFlatFaces(std::span<const VRKMathPoint> points, const CylinderValues& cylinder);
