#include "mesh_tools/plane_section.h"

#include <algorithm>
#include <map>

#include "mesh_tools/shared_side.h"

namespace {

using Intersector = VRKPolyPlaneMeshIntersector;

// Follows the section of one plane from triangle to triangle.
class SectionWalk {
 public:
  SectionWalk(const VRKMathPlane& plane, const VRKIPolyMesh& mesh, std::vector<int>& lastCut, int cut)
      : m_Plane(plane), m_Mesh(mesh), m_LastCut(lastCut), m_Cut(cut) {}

  std::vector<Intersector::Wire> Run(const std::vector<int>& triangles) {
    for (const int t : triangles)  // open wires begin at the border
      if (!IsDone(t) && Neighbour(t, Entry(t)) == 0) Trace(t);
    for (const int t : triangles)
      if (!IsDone(t)) Trace(t);
    return std::move(m_Wires);
  }

  bool IsCut(int t) const { return Entry(t) >= 0; }

 private:
  double Height(int vertex) const { return m_Plane.GetHeight(m_Mesh.GetVertexPosition(vertex)); }
  bool IsAbove(int vertex) const { return Height(vertex) >= 0; }
  bool IsDone(int t) const { return m_LastCut[t] == m_Cut; }
  int Neighbour(int t, int side) {
    return m_Mesh.HasAtMostTwoTrianglesPerSide() ? m_Mesh.GetTriangleNeighbors(t)[side]
                                                 : NeighbourOnBody(t, side);
  }
  int NeighbourOnBody(int t, int side) {  // triangles of other bodies may share the side
    const std::array<int, 3> corners = m_Mesh.GetTriangle(t);
    const std::pair<int, int> ends = std::minmax(corners[side], corners[(side + 1) % 3]);
    const auto known = m_SharedSides.find(ends);
    if (known != m_SharedSides.end()) return known->second.GetNext(t);
    const VRKTrianglesBeside others(m_Mesh, t, side);
    if (others.end() - others.begin() < 2) return m_Mesh.GetTriangleNeighbors(t)[side];
    return m_SharedSides.try_emplace(ends, m_Mesh, t, side, others).first->second.GetNext(t);
  }

  // The side that falls from above to below, −1 when the plane misses the triangle.
  int Entry(int t) const {
    const std::array<int, 3> corners = m_Mesh.GetTriangle(t);
    for (int k = 0; k < 3; ++k)
      if (IsAbove(corners[k]) && !IsAbove(corners[(k + 1) % 3])) return k;
    return -1;
  }
  // The other side that changes between above and below.
  int Exit(int t, int entry) const {
    const std::array<int, 3> corners = m_Mesh.GetTriangle(t);
    const int next = (entry + 1) % 3;
    return IsAbove(corners[next]) != IsAbove(corners[(next + 1) % 3]) ? next : (entry + 2) % 3;
  }

  void Trace(int t) {
    Intersector::Wire wire{{}, false};
    const int first = t;
    int entry = Entry(t);
    AddPoint(t, entry, wire);
    while (true) {
      m_LastCut[t] = m_Cut;
      const int exit = Exit(t, entry), next = Neighbour(t, exit);
      wire.closed = next == first;
      if (wire.closed) break;
      AddPoint(t, exit, wire);
      if (next == 0 || IsDone(next)) break;
      entry = FindSide(next, t, exit);
      t = next;
    }
    if (wire.closed && wire.points.size() > 1 && IsSame(wire.points.front(), wire.points.back()))
      wire.points.pop_back();
    if (wire.points.size() > 1) m_Wires.push_back(std::move(wire));
  }

  int FindSide(int next, int t, int exit) const {  // of the next triangle, where t is left
    const std::array<int, 3> corners = m_Mesh.GetTriangle(t), there = m_Mesh.GetTriangle(next);
    const int a = corners[exit], b = corners[(exit + 1) % 3];
    for (int k = 0; k < 3; ++k) {
      const int p = there[k], q = there[(k + 1) % 3];
      if ((p == a && q == b) || (p == b && q == a)) return k;
    }
    return 0;
  }

  // A point is computed from the lower-numbered end, so that both triangles of a side get the same one.
  void AddPoint(int t, int side, Intersector::Wire& wire) const {
    const std::array<int, 3> corners = m_Mesh.GetTriangle(t);
    const auto [a, b] = std::minmax(corners[side], corners[(side + 1) % 3]);
    const double ha = Height(a), hb = Height(b);
    Intersector::Point point{Lerp(m_Mesh.GetVertexPosition(a), m_Mesh.GetVertexPosition(b), ha / (ha - hb)),
                             a, b};
    if (ha == 0) point = {m_Mesh.GetVertexPosition(a), a, 0};
    if (hb == 0) point = {m_Mesh.GetVertexPosition(b), b, 0};
    if (wire.points.empty() || !IsSame(wire.points.back(), point)) wire.points.push_back(point);
  }
  // Also points on different sides may fall together, beside a vertex that the plane all but touches.
  static bool IsSame(const Intersector::Point& a, const Intersector::Point& b) {
    return a.position == b.position;
  }

  const VRKMathPlane& m_Plane;
  const VRKIPolyMesh& m_Mesh;
  std::vector<int>& m_LastCut;
  int m_Cut;
  std::map<std::pair<int, int>, VRKSharedSide>
      m_SharedSides;  // by their ends: those that the section crosses
  std::vector<Intersector::Wire> m_Wires;
};

}  // namespace

void VRKPolyPlaneMeshIntersector::Prepare(const VRKIPolyMesh& mesh) {
  if (m_Tree && m_Tree->IsFor(mesh)) return;
  m_Tree = std::make_shared<const VRKPolyTriangleTree>(mesh);
  m_LastCut.assign(static_cast<std::size_t>(mesh.GetMaxTriangleIndex()) + 1, 0);
  m_NbCuts = 0;
}

std::vector<Intersector::Wire> VRKPolyPlaneMeshIntersector::Intersect(const VRKMathPlane& plane,
                                                                      const VRKIPolyMesh& mesh) {
  Prepare(mesh);
  SectionWalk walk(plane, mesh, m_LastCut, ++m_NbCuts);
  std::vector<int> triangles;
  m_Tree->ForEachNear(plane, [&](int t) {
    if (walk.IsCut(t)) triangles.push_back(t);
  });
  std::sort(triangles.begin(), triangles.end());
  return walk.Run(triangles);
}
