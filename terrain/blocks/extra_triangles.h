#pragma once

#include <utility>
#include <vector>

#include "mesh/mesh.h"

// Edges with more than two triangles, as where blocks touch at a corner; an edge may come more than once.
std::vector<std::pair<int, int>> FindNonManifoldEdges(const VRKIPolyMesh& mesh);

// Takes away triangles whose ground others cover, as makers of terrains leave them: those that are listed
// again, and stray ones that lie over their neighbours. The ground is as closed without them, and water would
// lose its way between the two. Gives each with the one in its place, which may be gone later in the list.
std::vector<std::pair<int, int>> RemoveExtraTriangles(VRKIPolyMesh& mesh);
// Whether a triangle looks like one of these. So does the ground that a stray one covers in a corner.
bool IsExtraTriangle(const VRKIPolyMesh& mesh, int triangle);
