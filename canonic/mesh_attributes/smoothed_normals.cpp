#include "mesh_attributes/smoothed_normals.h"

#include <algorithm>

#include "mesh_tools/geo_util.h"
#include "system/parallel.h"

SmoothedNormals::SmoothedNormals(const VRKIPolyMesh& mesh)
    : m_Mesh(mesh), m_Normals(static_cast<std::size_t>(mesh.GetMaxTriangleIndex()) + 1) {
  const VRKPolyGeoUtil geometry(mesh);
  VRKParallelFor(1, mesh.GetMaxTriangleIndex() + 1,
                 [&](int t) { m_Normals[t] = geometry.GetTriangleNormal(t); });
}

VRKMathVector SmoothedNormals::GetWithNeighbours(int triangle, int nbExpansions) const {
  constexpr double kLargestLean = 30;  // degrees
  const VRKMathVector& normal = m_Normals[triangle];
  VRKMathVector sum = normal;
  std::vector<int> candidates{triangle};
  const auto addNeighbours = [&](int t) {
    for (const int neighbour : m_Mesh.GetTriangleNeighbors(t))
      if (neighbour != 0 && std::find(candidates.begin(), candidates.end(), neighbour) == candidates.end())
        candidates.push_back(neighbour);
  };
  addNeighbours(triangle);
  for (std::size_t i = 1; i < candidates.size(); ++i) {
    const VRKMathVector& candidate = m_Normals[candidates[i]];
    if (normal.AngleTo(candidate) > kLargestLean) continue;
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
