#pragma once

#include <array>
#include <limits>
#include <type_traits>

#include "../mesh/mesh.h"
#include "../system/number_set.h"

// All other triangles across the sides of one, side after side; one that shares two sides comes twice. Ask
// for these to go on over a mesh: where more than two triangles share a side, as between bodies that touch,
// GetTriangleNeighbors names only the lowest.
//
//   for (const int next : VRKTrianglesBeside(mesh, triangle)) …
//   for (const int next : VRKTrianglesBeside(mesh, triangle, 0)) …  // across its first side only
class VRKTrianglesBeside {
 public:
  VRKTrianglesBeside(const VRKIPolyMesh& mesh, int triangle) {
    const std::array<int, 3> across = mesh.GetTriangleNeighbors(triangle);
    for (int k = 0; k < 3; ++k) AddAcross(mesh, triangle, k, across[k]);
  }
  VRKTrianglesBeside(const VRKIPolyMesh& mesh, int triangle, int side) {
    AddAcross(mesh, triangle, side, mesh.GetTriangleNeighbors(triangle)[side]);
  }
  const int* begin() const { return m_All.empty() ? m_First.data() : m_All.data(); }
  const int* end() const { return begin() + m_Count; }

 private:
  void AddAcross(const VRKIPolyMesh& mesh, int triangle, int side, int lowest) {
    if (lowest == 0) return;
    if (mesh.HasAtMostTwoTrianglesPerSide()) {
      Add(lowest);
      return;
    }
    const std::array<int, 3> corners = mesh.GetTriangle(triangle);
    int other = corners[(side + 1) % 3];
    std::span<const int> around = mesh.GetFacetNeighborsOfVertex(corners[side]);
    if (const auto atOther = mesh.GetFacetNeighborsOfVertex(other); atOther.size() < around.size()) {
      around = atOther;
      other = corners[side];
    }
    for (const int next : around) {
      const std::array<int, 3> c = mesh.GetTriangle(next);
      if (next != triangle && (c[0] == other || c[1] == other || c[2] == other)) Add(next);
    }
  }
  void Add(int triangle) {
    if (m_Count < m_First.size()) {
      m_First[m_Count] = triangle;
    } else {
      if (m_All.empty()) m_All.assign(m_First.begin(), m_First.end());
      m_All.push_back(triangle);
    }
    ++m_Count;
  }

  std::array<int, 3> m_First{};
  std::size_t m_Count = 0;
  std::vector<int> m_All;  // once there are more than three
};

// The starts and all triangles that are reached from them across sides of the mesh, in the order of reaching:
// nearest first, each once.
//
// What may be entered is asked once for each triangle met, mayEnter(triangle); or, when it depends on where
// the walk comes from, at every side that leads to one, mayEnter(from, triangle). Once enough are reached,
// the walk goes no further than the neighbours of the triangle at hand.
//
//   const VRKRawCollint face = VRKWalkTriangles(mesh, {seed}, [&](int t) { return IsOnPlane(t); });
template <class MayEnter>
VRKRawCollint VRKWalkTriangles(const VRKIPolyMesh& mesh, VRKRawCollint starts, MayEnter&& mayEnter,
                               int enough = std::numeric_limits<int>::max()) {
  VRKRawCollint reached = std::move(starts);
  VRKNumberSet isMet(reached);
  for (int i = 1; i <= reached.Size() && reached.Size() < enough; ++i) {
    const int from = reached[i];
    for (const int to : VRKTrianglesBeside(mesh, from)) {
      if constexpr (std::is_invocable_v<MayEnter, int, int>) {
        if (!isMet.Contains(to) && mayEnter(from, to) && isMet.Insert(to)) reached.Append(to);
      } else {
        if (isMet.Insert(to) && mayEnter(to)) reached.Append(to);
      }
    }
  }
  return reached;
}
