#pragma once

#include <vector>

#include "mesh/mesh.h"

// Copies pieces of one terrain and gives points that are one, seen from above, equal x and y. Each tile of a
// raster counts its places from its own corner, and files hold few digits: on common borders such points lie
// a little apart. Surfaces of different heights that were drawn a hair apart keep that hair.
std::vector<VRKPolyPtr<VRKIPolyMesh>> CopyToCommonPlaces(const std::vector<const VRKIPolyMesh*>& meshes);
