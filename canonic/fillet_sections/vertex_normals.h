#pragma once

#include <vector>

#include "mesh_tools/geo_util.h"
#include "system/parallel.h"

// Normals by vertex number, from the triangles alone: those that an application gives may lean towards the
// faces beside a patch.
inline std::vector<VRKMathVector> ComputeVertexNormals(const VRKIPolyMesh& mesh) {
  std::vector<VRKMathVector> normals(static_cast<std::size_t>(mesh.GetMaxVertexIndex()) + 1);
  const VRKPolyGeoUtil geometry(mesh);
  VRKParallelFor(1, mesh.GetMaxVertexIndex() + 1, [&](int v) { normals[v] = geometry.GetVertexNormal(v); });
  return normals;
}
