#pragma once

#include <optional>

#include "kernels/canonic_form.h"
#include "mesh/curve.h"

// The circle of a closed outline with twelve corners or more that stand evenly round it, as modellers write
// holes. How deep its edges lie inside says nothing then: ask only where no limit of that depth is set. The
// corners lie within a thousandth of the radius of the circle, and no farther than given. A last vertex at
// the place of the first closes an outline, too. It runs clockwise as seen from the tip of the axis.
std::optional<CylinderValues> FindEvenRing(const VRKIPolyCurve& curve, double farthest = VRKMathInfinite);
