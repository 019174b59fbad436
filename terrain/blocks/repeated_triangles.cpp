#include "blocks/repeated_triangles.h"

#include "mesh/facet_geometry.h"
#include "system/parallel_collect.h"

int FindFirstListed(const VRKIPolyMesh& mesh, int triangle) {
  const auto [a, b, c] = mesh.GetTriangle(triangle);
  for (const int t : mesh.GetFacetNeighborsOfVertex(a)) {
    const std::array<int, 3> corners = mesh.GetTriangle(t);
    if (VRKFacetCorner(corners, b) >= 0 && VRKFacetCorner(corners, c) >= 0) return t;
  }
  return triangle;
}

std::vector<std::pair<int, int>> RemoveRepeatedTriangles(VRKIPolyMesh& mesh) {
  const auto repeated = VRKParallelCollect<std::pair<int, int>>(
      1, mesh.GetMaxTriangleIndex() + 1, [&](int t, std::vector<std::pair<int, int>>& found) {
        if (const int first = FindFirstListed(mesh, t); first != t) found.emplace_back(t, first);
      });
  for (const auto& [triangle, first] : repeated) mesh.RemoveTriangle(triangle);
  return repeated;
}
