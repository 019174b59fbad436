#include "mesh_tools/holes.h"

#include <algorithm>

#include "mesh/facet_geometry.h"
#include "system/number_set.h"

namespace {

// A side of a triangle: from its corner to the next.
struct Side {
  int triangle = 0, corner = 0;
};

template <class IsInside>
class BorderWalk {
 public:
  BorderWalk(const VRKIPolyMesh& mesh, IsInside isInside) : m_Mesh(mesh), m_IsInside(isInside) {}

  template <class Triangles>
  std::vector<VRKRawCollint> Run(const Triangles& triangles) {
    for (const int t : triangles)
      for (int k = 0; k < 3; ++k)
        if (IsBorder({t, k}) && !m_IsDone.Contains(GetNumber({t, k}))) Trace({t, k});
    std::sort(m_Loops.begin(), m_Loops.end(), [](const VRKRawCollint& a, const VRKRawCollint& b) {
      return a[1] != b[1] ? a[1] < b[1] : a[2] < b[2];
    });
    return std::move(m_Loops);
  }

 private:
  static int GetNumber(Side s) { return 3 * s.triangle + s.corner; }
  int Start(Side s) const { return m_Mesh.GetTriangle(s.triangle)[s.corner]; }
  int End(Side s) const { return m_Mesh.GetTriangle(s.triangle)[(s.corner + 1) % 3]; }
  bool IsBorder(Side s) const { return GetAcross(s) == 0; }
  int GetAcross(Side s) const {  // the lowest other triangle inside; 0 on the border
    const int across = m_Mesh.GetTriangleNeighbors(s.triangle)[s.corner];
    if (across == 0 || m_IsInside(across)) return across;
    if (m_Mesh.HasAtMostTwoTrianglesPerSide()) return 0;
    VRKRawCollint around;
    m_Mesh.GetEdgeTriangles(Start(s), End(s), around);
    for (const int t : around)
      if (t != s.triangle && m_IsInside(t)) return t;
    return 0;
  }

  // Follows the border from a side. When the walk meets a vertex already on it, the part since then is a
  // loop.
  void Trace(Side side) {
    m_Walk = {Start(side)};
    m_Place.RemoveAll();
    m_Place.Update(Start(side), 0);
    while (side.triangle != 0 && m_IsDone.Insert(GetNumber(side))) {
      const int vertex = End(side);
      if (const int* place = m_Place.Find(vertex); place && *place >= 0) {
        CutLoop(*place);
      } else {
        m_Place.Update(vertex, static_cast<int>(m_Walk.size()));
        m_Walk.push_back(vertex);
      }
      side = NextOfFan(side);
    }
    if (m_Walk.size() > 1) CutLoop(0);  // a walk that cannot close, on a mesh that is not manifold
  }

  // The next border side round the end of one, through the triangles of the same fan. None when a side there
  // is shared by more than two triangles and the turn comes back on itself.
  Side NextOfFan(Side side) const {
    const int vertex = End(side);
    Side next{side.triangle, (side.corner + 1) % 3};
    for (std::size_t step = 0; !IsBorder(next); ++step) {
      if (step > m_Mesh.GetFacetNeighborsOfVertex(vertex).size()) return {};
      const int across = GetAcross(next);
      const int other = Start(next) == vertex ? End(next) : Start(next);
      next = SideFromVertex(across, vertex, other);
    }
    return Start(next) == vertex ? next : Side{};
  }

  // The side of a triangle that holds the vertex but not the other one's side.
  Side SideFromVertex(int triangle, int vertex, int other) const {
    const std::array<int, 3> corners = m_Mesh.GetTriangle(triangle);
    const int k = VRKFacetCorner(corners, vertex);
    return corners[(k + 1) % 3] == other ? Side{triangle, (k + 2) % 3} : Side{triangle, k};
  }

  void CutLoop(int first) {
    std::vector<int> loop(m_Walk.begin() + first, m_Walk.end());
    for (std::size_t i = static_cast<std::size_t>(first) + 1; i < m_Walk.size(); ++i)
      m_Place.Update(m_Walk[i], -1);
    m_Walk.resize(static_cast<std::size_t>(first) + 1);
    std::rotate(loop.begin(), std::min_element(loop.begin(), loop.end()), loop.end());
    loop.push_back(loop[0]);
    m_Loops.emplace_back(std::move(loop));
  }

  const VRKIPolyMesh& m_Mesh;
  const IsInside m_IsInside;
  VRKNumberSet m_IsDone;     // sides
  VRKMapOfIntToInt m_Place;  // of a vertex in the walk, −1 = no longer on it
  std::vector<int> m_Walk;
  std::vector<VRKRawCollint> m_Loops;
};

}  // namespace

std::vector<VRKRawCollint> VRKPolyGetHolesOper::Run(const VRKIPolyMesh& mesh) {
  return BorderWalk(mesh, [](int) { return true; }).Run(mesh.GetTriangleIterator());
}

std::vector<VRKRawCollint> VRKPolyGetHolesOper::Run(const VRKIPolyMesh& mesh, std::span<const int> triangles,
                                                    const std::function<bool(int triangle)>& isInside) {
  return BorderWalk(mesh, std::cref(isInside)).Run(triangles);
}
