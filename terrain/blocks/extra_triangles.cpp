#include "blocks/extra_triangles.h"

#include <algorithm>
#include <ranges>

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

// The lowest triangle with the same three corners, whichever way round: itself, unless it is listed again.
// Seen from the corner with the fewest triangles: another one may have thousands.
int FindFirstListed(const VRKIPolyMesh& mesh, int triangle) {
  std::array<int, 3> corners = mesh.GetTriangle(triangle);
  std::ranges::sort(corners);
  const auto getTriangles = [&](int v) { return mesh.GetFacetNeighborsOfVertex(v); };
  for (const int t : std::ranges::min(corners | std::views::transform(getTriangles), {}, std::ranges::size)) {
    std::array<int, 3> others = mesh.GetTriangle(t);
    std::ranges::sort(others);
    if (others == corners) return t;
  }
  return triangle;
}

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

// By their middles, among the triangles that share an edge with it.
int FindNearestNeighbour(const VRKIPolyMesh& mesh, int triangle) {
  const auto getMiddle = [&](int t) { return VRKFacetCentroid(mesh.GetTrianglePositions(t)); };
  const std::array<int, 3> corners = mesh.GetTriangle(triangle);
  std::pair nearest{VRKMathInfinite, 0};
  VRKRawCollint around;
  for (int k = 0; k < 3; ++k) {
    mesh.GetEdgeTriangles(corners[k], corners[(k + 1) % 3], around);
    for (const int t : around)
      if (t != triangle) nearest = std::min(nearest, {getMiddle(t).DistanceTo(getMiddle(triangle)), t});
  }
  return nearest.second;
}

}  // namespace

bool IsExtraTriangle(const VRKIPolyMesh& mesh, int triangle) {
  return FindFirstListed(mesh, triangle) != triangle || IsStray(mesh, triangle);
}

// Of strays the smallest first: in a corner of the terrain the ground itself may look like one.
std::vector<std::pair<int, int>> RemoveExtraTriangles(VRKIPolyMesh& mesh) {
  auto extra = VRKParallelCollect<std::pair<int, int>>(
      1, mesh.GetMaxTriangleIndex() + 1, [&](int t, std::vector<std::pair<int, int>>& found) {
        if (const int first = FindFirstListed(mesh, t); first != t) found.emplace_back(t, first);
      });
  for (const auto& [triangle, first] : extra) mesh.RemoveTriangle(triangle);

  std::vector<std::pair<double, int>> strays;  // with their area on the plan
  VRKRawCollint around;
  for (const auto& [a, b] : FindNonManifoldEdges(mesh)) {
    mesh.GetEdgeTriangles(a, b, around);
    for (const int t : around)
      if (IsStray(mesh, t))
        strays.emplace_back(std::abs(VRKFacetDoubledArea(mesh.GetTrianglePositions(t)).z), t);
  }
  std::ranges::sort(strays);
  for (const auto& [area, t] : strays)
    if (IsStray(mesh, t)) {
      extra.emplace_back(t, FindNearestNeighbour(mesh, t));
      mesh.RemoveTriangle(t);
    }
  return extra;
}
