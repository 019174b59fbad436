#pragma once

#include <vector>

#include "mesh_attributes/smoothed_normals.h"

// Cuts a mesh without gaps in its numbering in two. The smallest rectangle round it in its mean plane is
// divided into quarters, by its middle lines or by the lines through the centre of an imposed triangle (0 =
// none); the two neighbouring quarters whose orientations agree best make the first patch, the others the
// second. Empty when there is no such pair.
std::vector<VRKRawCollint> CuttingOnePatch(const VRKIPolyMesh& mesh, const SmoothedNormals& normals,
                                           int imposedTriangle);
