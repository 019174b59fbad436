#pragma once

#include <vector>

#include "../mesh/mesh.h"

// Connected parts of a mesh: triangles that share an edge belong together. Each lists its triangles by
// increasing number; the parts are ordered by their lowest one.
struct VRK_EXPORT VRKPolyMeshComponentOper {
  static std::vector<VRKRawCollint> Run(const VRKIPolyMesh& mesh);
};
