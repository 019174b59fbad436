#pragma once

#include "mesh/mesh.h"

// Whether the vertices are those of a part that a modeller made, beside the errors of single ones, whose
// standard deviation is given. Such a part has faces that are flat to the last digit, and little beside them
// that is gently uneven; or many of the places that bend by clearly more than the errors lie on a cylinder,
// cone or ball. Where smooth errors bend a scan, hardly any do. False without such places.
bool IsSurfaceExact(const VRKIPolySurface& mesh, double deviation);
