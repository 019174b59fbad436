#pragma once

#include "../mesh/facet_geometry.h"
#include "../mesh/mesh.h"

// A side of a triangle: from its corner to the next. Without a triangle, none.
struct VRKTriangleSide {
  int triangle = 0, corner = 0;

  int GetNumber() const { return 3 * triangle + corner; }
};

// The sides on which a part of a mesh ends, and the way along them from triangle to triangle.
//
//   const VRKBorderSides border(mesh, [&](int triangle) { return IsInside(triangle); });
//   if (border.Contains(side)) next = border.GetNext(side);
template <class IsInside>
class VRKBorderSides {
 public:
  VRKBorderSides(const VRKIPolyMesh& mesh, IsInside isInside) : m_Mesh(mesh), m_IsInside(isInside) {}

  int GetStart(VRKTriangleSide s) const { return m_Mesh.GetTriangle(s.triangle)[s.corner]; }
  int GetEnd(VRKTriangleSide s) const { return m_Mesh.GetTriangle(s.triangle)[(s.corner + 1) % 3]; }
  bool Contains(VRKTriangleSide s) const { return GetAcross(s) == 0; }  // of a triangle inside

  // The border side that begins where one ends, or ends where it begins, through the triangles of the same
  // fan. None when a side there is shared by more than two triangles and the turn comes back on itself.
  VRKTriangleSide GetNext(VRKTriangleSide side) const {
    const int vertex = GetEnd(side);
    const VRKTriangleSide next = Turn({side.triangle, (side.corner + 1) % 3}, vertex);
    return next.triangle != 0 && GetStart(next) == vertex ? next : VRKTriangleSide{};
  }
  VRKTriangleSide GetPrevious(VRKTriangleSide side) const {
    const int vertex = GetStart(side);
    const VRKTriangleSide previous = Turn({side.triangle, (side.corner + 2) % 3}, vertex);
    return previous.triangle != 0 && GetEnd(previous) == vertex ? previous : VRKTriangleSide{};
  }

 private:
  int GetAcross(VRKTriangleSide s) const {  // the lowest other triangle inside; 0 on the border
    const int across = m_Mesh.GetTriangleNeighbors(s.triangle)[s.corner];
    if (across == 0 || m_IsInside(across)) return across;
    if (m_Mesh.HasAtMostTwoTrianglesPerSide()) return 0;
    VRKRawCollint around;
    m_Mesh.GetEdgeTriangles(GetStart(s), GetEnd(s), around);
    for (const int t : around)
      if (t != s.triangle && m_IsInside(t)) return t;
    return 0;
  }

  VRKTriangleSide Turn(VRKTriangleSide side, int vertex) const {
    for (std::size_t step = 0; step <= m_Mesh.GetFacetNeighborsOfVertex(vertex).size(); ++step) {
      const int across = GetAcross(side);
      if (across == 0) return side;
      const int other = GetStart(side) == vertex ? GetEnd(side) : GetStart(side);
      side = GetSideFromVertex(across, vertex, other);
    }
    return {};
  }

  // The side of a triangle that holds the vertex but not the other one's side.
  VRKTriangleSide GetSideFromVertex(int triangle, int vertex, int other) const {
    const std::array<int, 3> corners = m_Mesh.GetTriangle(triangle);
    const int k = VRKFacetCorner(corners, vertex);
    return corners[(k + 1) % 3] == other ? VRKTriangleSide{triangle, (k + 2) % 3}
                                         : VRKTriangleSide{triangle, k};
  }

  const VRKIPolyMesh& m_Mesh;
  const IsInside m_IsInside;
};
