#pragma once

#include <optional>

#include "kernels/canonic_form.h"
#include "mesh/curve.h"

// The circle of an outline whose corners stand evenly on it, as modellers write holes and bends. How deep its
// edges lie inside says nothing then: ask only where no limit of that depth is set. It runs clockwise as seen
// from the tip of the axis.
//
// A closed outline needs twelve corners or more, within a thousandth of the radius of the circle; a last
// vertex at the place of the first closes it, too. An open one needs four, in exact steps of up to 30
// degrees. None may be farther off than given.
std::optional<CylinderValues> FindEvenCircle(const VRKIPolyCurve& curve, double farthest = VRKMathInfinite);
