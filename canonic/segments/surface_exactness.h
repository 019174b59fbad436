#pragma once

#include "mesh/mesh.h"

// Whether the vertices are those of a part that a modeller made, beside the errors of single ones, whose
// standard deviation is given. Only places that bend by clearly more than these tell it: on such a part many
// of them lie on a cylinder, cone or ball, and where smooth errors bend a scan, hardly any do. False without
// such places.
bool IsSurfaceExact(const VRKIPolySurface& mesh, double deviation);
