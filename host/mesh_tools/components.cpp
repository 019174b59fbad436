/*
 * Floods the mesh from the first triangle not yet in a part, and marks all that the walk reaches
 * with that part's number.
 */
#include "mesh_tools/components.h"

#include "mesh_tools/triangle_walk.h"

std::vector<VRKRawCollint> VRKPolyMeshComponentOper::Run(const VRKIPolyMesh& mesh) {
  std::vector<VRKRawCollint> parts;
  std::vector<int> partOf(static_cast<std::size_t>(mesh.GetMaxTriangleIndex()) + 1);  // from 1; 0 = none yet
  for (const int t : mesh.GetTriangleIterator()) {
    if (partOf[t] == 0) {
      parts.emplace_back();
      const auto isNew = [&](int next) { return partOf[next] == 0; };
      for (const int reached : VRKWalkTriangles(mesh, {t}, isNew))
        partOf[reached] = static_cast<int>(parts.size());
    }
    // Appended here, not during the walk, so that the lists keep the iterator's order.
    parts[partOf[t] - 1].Append(t);
  }
  return parts;
}
