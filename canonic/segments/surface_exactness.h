#pragma once

#include "mesh/mesh.h"

// Whether the vertices are those of a part that a modeller made, beside the errors of single ones, whose
// standard deviation is given: where its surface bends, many of their surroundings lie on a cylinder, cone or
// ball. On a scan, however smooth its errors are, they lie on none. False where hardly any bend.
bool IsSurfaceExact(const VRKIPolySurface& mesh, double deviation);
