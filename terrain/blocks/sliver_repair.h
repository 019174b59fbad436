#pragma once

#include "mesh/mesh.h"

// Rids a terrain of thin triangles whose doubled area is below a limit: the longest side of such a triangle
// is exchanged for the other diagonal of the two triangles there, so that nothing tears. One whose longest
// side lies on the border is removed. Two ends of a side that stand at one point become the lower-numbered
// one: neither is lower than the other, and water would end there. Some slivers may be left.
void RepairSlivers(VRKIPolyMesh& mesh, double smallestDoubledArea);

// Whether the height of a triangle is a tenth of its longest side or less. So it is when all corners lie at
// one point.
bool IsThin(const std::array<VRKMathPoint, 3>& triangle, double doubledArea);
// Whether a triangle is such a sliver.
bool IsSliver(const VRKIPolyMesh& mesh, int triangle, double smallestDoubledArea);
