#pragma once

#include "kernels/form_fits.h"
#include "mesh/mesh.h"

// The cylinder through the corners of a few triangles, each beside the one before. Their middles tell the
// axis poorly, but it is at right angles to the first normal and the last one. None when these are parallel.
std::optional<CylinderValues> FitCylinderToRow(const VRKIPolyMesh& mesh, const VRKRawCollint& row);
// The cone through the corners of a row of triangles between two of its circles, in their order. The planes
// of its facets meet at the apex, and all lean alike on the axis: three of them tell both.
std::optional<TruncatedCone> FitConeToRow(const VRKIPolyMesh& mesh, const VRKRawCollint& row,
                                          int iterationLimit);
