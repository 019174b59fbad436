#pragma once

#include "kernels/form_fits.h"
#include "mesh/mesh.h"

// The cylinder through the corners of a few triangles, each beside the one before. Their middles tell the
// axis poorly, but it is at right angles to the first normal and the last one. None when these are parallel.
std::optional<CylinderValues> FitCylinderToRow(const VRKIPolyMesh& mesh, const VRKRawCollint& row);
