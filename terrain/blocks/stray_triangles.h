#pragma once

#include <utility>
#include <vector>

#include "mesh/mesh.h"

// Edges with more than two triangles, as where blocks touch at a corner; an edge may come more than once.
std::vector<std::pair<int, int>> FindNonManifoldEdges(const VRKIPolyMesh& mesh);

// Takes away triangles that lie over their neighbours, as makers of terrains leave them: the ground is as
// closed without them, and water would lose its way between the two.
void RemoveStrayTriangles(VRKIPolyMesh& mesh);
