#pragma once

#include "SectionOnVertex.h"
#include "fillet_sections/mesh_projection.h"
#include "kernels/canonic_oper_data.h"

// Brings the sections of a fillet into their order from one end to the other; repeated, poor and far ones are
// dropped. The spacing is the least distance of two consecutive centres: a measure of the triangles' size.
// `closed` tells that the fillet makes a full turn round its spine; else sections on the wrong side of the
// surface are dropped.
//
// 0 also when no order is found: the sections then stay as they were. 1 without a mesh or sections.
int ComputeFilletSectionChain(const VRKIPolyMesh* iMesh, const VRKPolyCanonicOperData& iOperData,
                              double iMinDistance, bool iClosedFillet,
                              std::unique_ptr<VRKPolyTriangleTree>& ioTree,
                              std::vector<SectionOnVertex>& ioSections);
