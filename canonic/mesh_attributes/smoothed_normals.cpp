/*
 * Keeps one normal per triangle. The constructor computes them in parallel, then gives triangles
 * without area the normal of a neighbour, wave by wave; after that the table is only read. One
 * mean grows outwards from a triangle and leaves out what leans too far, the other takes a given
 * list.
 */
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
  FillSlivers();
}

// Across the longest side that has one; 0 when none has.
int SmoothedNormals::FindNeighbourWithNormal(int triangle) const {
  const std::array<VRKMathPoint, 3> p = m_Mesh.GetTrianglePositions(triangle);
  int best = 0;
  // Below any squared length, so that a side of length 0 is tried too. Of equal sides the first
  // with a usable neighbour wins.
  double longest = -1;
  for (int k = 0; k < 3; ++k) {
    const double length = p[k].SquareDistanceTo(p[(k + 1) % 3]);
    if (length <= longest) continue;
    const VRKTrianglesBeside across(m_Mesh, triangle, k);
    const auto found = std::ranges::find_if(across, [&](int t) { return m_Normals[t] != VRKMathVector{}; });
    if (found == across.end()) continue;
    best = *found;
    longest = length;
  }
  return best;
}

// In waves from the triangles with area on: all slivers of a wave read the normals of the waves before.
void SmoothedNormals::FillSlivers() {
  std::vector<std::pair<int, int>> wave;  // slivers and the neighbours that give them their normal
  std::vector<char> isReached(m_Normals.size());
  const auto reach = [&](int t) {
    if (isReached[t] || m_Normals[t] != VRKMathVector{}) return;
    const int source = FindNeighbourWithNormal(t);
    if (source == 0) return;
    isReached[t] = 1;
    wave.emplace_back(t, source);
  };
  for (const int t : m_Mesh.GetTriangleIterator()) reach(t);
  while (!wave.empty()) {
    const std::vector<std::pair<int, int>> last = std::exchange(wave, {});
    for (const auto& [t, source] : last) m_Normals[t] = m_Normals[source];
    // Starts only once the whole wave has its normals, so that the sources found do not depend on
    // the order within it. isReached keeps a sliver beside two of them from entering the next wave
    // twice.
    for (const auto& [t, source] : last)
      for (const int neighbour : VRKTrianglesBeside(m_Mesh, t)) reach(neighbour);
  }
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
  // The list grows while it is read, hence the index. Entry 0 is the triangle itself, already in
  // the sum.
  for (std::size_t i = 1; i < candidates.size(); ++i) {
    const VRKMathVector& candidate = m_Normals[candidates[i]];
    if (normal.AngleTo(candidate) > largestLean + kAngleRounding) continue;
    sum += candidate;
    // Only accepted candidates use up an expansion: with nbExpansions 2, the first two accepted
    // add their neighbours, later ones just their normal.
    if (nbExpansions-- > 0) addNeighbours(candidates[i]);
  }
  return sum.Normalized();
}

VRKMathVector SmoothedNormals::GetMean(std::span<const int> triangles) const {
  VRKMathVector sum;
  for (const int t : triangles) sum += m_Normals[t];
  return sum.Normalized();
}
