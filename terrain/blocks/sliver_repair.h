#pragma once

#include "mesh/mesh.h"

// Makes one vertex, the lower-numbered one, of two that stand at one point with a side between them: neither
// is lower than the other, so that water would end there, and no line leads on through the triangles beside.
// Gives whether there were any.
bool MergeDoubledPoints(VRKIPolyMesh& mesh);
// Does so, and rids a terrain of thin triangles whose doubled area is below a limit: the longest side of such
// a triangle is exchanged for the other diagonal of the two triangles there, so that nothing tears. One whose
// longest side lies on the border is removed. Some may be left.
void RepairSlivers(VRKIPolyMesh& mesh, double smallestDoubledArea);

// Whether the height of a triangle is a tenth of its longest side or less. So it is when all corners lie at
// one point.
bool IsThin(const std::array<VRKMathPoint, 3>& triangle, double doubledArea);
// Whether a triangle is such a sliver.
bool IsSliver(const VRKIPolyMesh& mesh, int triangle, double smallestDoubledArea);
