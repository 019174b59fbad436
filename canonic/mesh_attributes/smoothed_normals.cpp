#include "mesh_attributes/smoothed_normals.h"

#include <algorithm>

#include "mesh_tools/geo_util.h"
#include "mesh_tools/triangle_walk.h"
#include "system/parallel.h"

SmoothedNormals::SmoothedNormals(const VRKIPolyMesh& mesh)
    : m_Mesh(mesh), m_Normals(static_cast<std::size_t>(mesh.GetMaxTriangleIndex()) + 1) {
  const VRKPolyGeoUtil geometry(mesh);
  VRKParallelFor(1, mesh.GetMaxTriangleIndex() + 1,
                 [&](int t) { m_Normals[t] = geometry.GetTriangleNormal(t); });
  std::vector<std::pair<int, VRKMathVector>> slivers;
  for (const int t : mesh.GetTriangleIterator())
    if (m_Normals[t] == VRKMathVector{}) slivers.emplace_back(t, FindNormalBeside(t));
  for (const auto& [t, normal] : slivers) m_Normals[t] = normal;
}

// Breadth first; zero when none of the triangles around has an area.
VRKMathVector SmoothedNormals::FindNormalBeside(int triangle) const {
  constexpr std::size_t kMost = 100;  // else a mesh without any area would be searched once for each triangle
  std::vector<int> queue{triangle};
  for (std::size_t i = 0; i < std::min(queue.size(), kMost); ++i) {
    const std::array<VRKMathPoint, 3> p = m_Mesh.GetTrianglePositions(queue[i]);
    const std::array<int, 3> neighbours = m_Mesh.GetTriangleNeighbors(queue[i]);
    std::array<std::pair<double, int>, 3> sides;  // longest first
    for (int k = 0; k < 3; ++k) sides[k] = {-p[k].SquareDistanceTo(p[(k + 1) % 3]), neighbours[k]};
    std::sort(sides.begin(), sides.end());
    for (const auto& [length, neighbour] : sides) {
      if (neighbour == 0) continue;
      if (m_Normals[neighbour] != VRKMathVector{}) return m_Normals[neighbour];
      if (std::find(queue.begin(), queue.end(), neighbour) == queue.end()) queue.push_back(neighbour);
    }
  }
  return {};
}

VRKMathVector SmoothedNormals::GetWithNeighbours(int triangle, int nbExpansions, double largestLean) const {
  const VRKMathVector& normal = m_Normals[triangle];
  VRKMathVector sum = normal;
  std::vector<int> candidates{triangle};
  const auto addNeighbours = [&](int t) {
    for (const int neighbour : VRKTrianglesBeside(m_Mesh, t))
      if (std::find(candidates.begin(), candidates.end(), neighbour) == candidates.end())
        candidates.push_back(neighbour);
  };
  addNeighbours(triangle);
  for (std::size_t i = 1; i < candidates.size(); ++i) {
    const VRKMathVector& candidate = m_Normals[candidates[i]];
    if (normal.AngleTo(candidate) > largestLean + kAngleRounding) continue;
    sum += candidate;
    if (nbExpansions-- > 0) addNeighbours(candidates[i]);
  }
  return sum.Normalized();
}

VRKMathVector SmoothedNormals::GetMean(std::span<const int> triangles) const {
  VRKMathVector sum;
  for (const int t : triangles) sum += m_Normals[t];
  return sum.Normalized();
}
