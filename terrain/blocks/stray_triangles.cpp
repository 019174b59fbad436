#include "blocks/stray_triangles.h"

#include <algorithm>

#include "mesh/facet_geometry.h"
#include "system/parallel_collect.h"

// Of three triangles on an edge the highest does not find itself as the neighbour of its neighbour.
std::vector<std::pair<int, int>> FindNonManifoldEdges(const VRKIPolyMesh& mesh) {
  return VRKParallelCollect<std::pair<int, int>>(
      1, mesh.GetMaxTriangleIndex() + 1, [&](int t, std::vector<std::pair<int, int>>& found) {
        const std::array<int, 3> corners = mesh.GetTriangle(t), neighbours = mesh.GetTriangleNeighbors(t);
        for (int k = 0; k < 3; ++k) {
          if (neighbours[k] == 0) continue;
          const std::array<int, 3> back = mesh.GetTriangleNeighbors(neighbours[k]);
          if (std::find(back.begin(), back.end(), t) == back.end())
            found.emplace_back(corners[k], corners[(k + 1) % 3]);
        }
      });
}

namespace {

// Without it no edge would be left with a single triangle.
bool IsStray(const VRKIPolyMesh& mesh, int triangle) {
  const std::array<int, 3> corners = mesh.GetTriangle(triangle);
  bool isOverOthers = false;
  VRKRawCollint around;
  for (int k = 0; k < 3; ++k) {
    mesh.GetEdgeTriangles(corners[k], corners[(k + 1) % 3], around);
    if (around.Size() == 2) return false;
    isOverOthers |= around.Size() > 2;
  }
  return isOverOthers;
}

}  // namespace

// The smallest first: in a corner of the terrain the ground itself may look like one.
void RemoveStrayTriangles(VRKIPolyMesh& mesh) {
  std::vector<std::pair<double, int>> strays;  // with their area on the plan
  VRKRawCollint around;
  for (const auto& [a, b] : FindNonManifoldEdges(mesh)) {
    mesh.GetEdgeTriangles(a, b, around);
    for (const int t : around)
      if (IsStray(mesh, t))
        strays.emplace_back(std::abs(VRKFacetDoubledArea(mesh.GetTrianglePositions(t)).z), t);
  }
  std::sort(strays.begin(), strays.end());
  for (const auto& [area, t] : strays)
    if (IsStray(mesh, t)) mesh.RemoveTriangle(t);
}
