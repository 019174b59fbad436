#pragma once

#include "mesh/mesh.h"

// How far the facets of a mesh may lie from the surface that they stand for, as long as the caller does not
// say: a tenth of the mean edge, but not more than a hundredth of the mesh.
double EstimateSag(const VRKIPolyMesh& mesh);
