/*
 * Finds triangles that share all three corners with another one, by comparing sorted corners, and
 * removes the repeated ones.
 */
#include "blocks/repeated_triangles.h"

#include <algorithm>
#include <ranges>

#include "system/parallel_collect.h"

// Seen from the corner with the fewest triangles: another one may have thousands.
int FindFirstListed(const VRKIPolyMesh& mesh, int triangle) {
  std::array<int, 3> corners = mesh.GetTriangle(triangle);
  std::ranges::sort(corners);
  const auto getTriangles = [&](int v) { return mesh.GetFacetNeighborsOfVertex(v); };
  // A triangle with the same corners touches each of them, so the list of a single corner is
  // enough to find it.
  for (const int t : std::ranges::min(corners | std::views::transform(getTriangles), {}, std::ranges::size)) {
    std::array<int, 3> others = mesh.GetTriangle(t);
    std::ranges::sort(others);
    if (others == corners) return t;
  }
  return triangle;
}

std::vector<std::pair<int, int>> RemoveRepeatedTriangles(VRKIPolyMesh& mesh) {
  const auto repeated = VRKParallelCollect<std::pair<int, int>>(
      1, mesh.GetMaxTriangleIndex() + 1, [&](int t, std::vector<std::pair<int, int>>& found) {
        if (const int first = FindFirstListed(mesh, t); first != t) found.emplace_back(t, first);
      });
  // Waits until the search is over, since the search reads corners and lists that a removal would
  // change.
  for (const auto& [triangle, first] : repeated) mesh.RemoveTriangle(triangle);
  return repeated;
}
