#pragma once

#include <utility>
#include <vector>

#include "mesh/mesh.h"

// The lowest triangle with the same three corners, whichever way round: itself, unless it is listed again.
int FindFirstListed(const VRKIPolyMesh& mesh, int triangle);

// Keeps the first of triangles with the same three corners: between them no water finds its way. Gives each
// one taken away, with the first.
std::vector<std::pair<int, int>> RemoveRepeatedTriangles(VRKIPolyMesh& mesh);
