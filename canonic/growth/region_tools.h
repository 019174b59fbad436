#pragma once

#include "growth/expansion_run.h"

VRKRawCollint GetBorderTriangles(const ExpansionRun& run,
                                 const OrderedNumbers& region);  // with a neighbour outside
// The region, or when it falls into pieces, the one that holds the seed; empty when none does.
VRKRawCollint KeepPieceOfSeed(const ExpansionRun& run, const VRKRawCollint& triangles, int seed);
// The largest connected piece, the first of equal ones; with `ofFirst`, that of the first triangle.
VRKRawCollint ChoosePiece(const VRKIPolyMesh& mesh, const VRKRawCollint& triangles, bool ofFirst = false);
VRKRawCollint Without(const VRKRawCollint& triangles, const OrderedNumbers& unwanted);

// The borders of a set of triangles as closed lists of the mesh's vertices, as VRKPolyGetHolesOper gives
// them.
struct BorderLoop {
  VRKRawCollint vertices;
  double length = 0;
};
std::vector<BorderLoop> GetBorderLoops(const VRKIPolyMesh& mesh, const VRKRawCollint& triangles);

double GetBoxDiagonalOfTriangles(const ExpansionRun& run, const VRKRawCollint& triangles);
// To the mesh, whose corners are rounded alike all over it; but the mesh may be a whole machine, so to the
// triangles where they are small.
double ScaleLimit(const ExpansionRun& run, const VRKRawCollint& triangles, double limit);
