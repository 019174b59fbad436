#pragma once

#include <functional>
#include <span>
#include <vector>

#include "../mesh/mesh.h"

// Borders of a mesh, the outer one too; none for a closed mesh. Each runs as in its triangles (the outer
// border counter-clockwise seen from outside), starts at its lowest vertex, and its last entry repeats the
// first. Every loop is simple and every border side is in exactly one; parts that touch in a vertex keep
// their own loops.
struct VRK_EXPORT VRKPolyGetHolesOper {
  static std::vector<VRKRawCollint> Run(const VRKIPolyMesh& mesh);
  // Of the part of a mesh for which isInside holds, the borders on which some of its triangles stand. Costs
  // what these borders are long.
  static std::vector<VRKRawCollint> Run(const VRKIPolyMesh& mesh, std::span<const int> triangles,
                                        const std::function<bool(int triangle)>& isInside);
};
