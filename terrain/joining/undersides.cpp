#include "joining/undersides.h"

#include <algorithm>

#include "joining/height_range.h"
#include "mesh/facet_geometry.h"
#include "mesh_tools/triangle_tree.h"
#include "mesh_tools/triangle_walk.h"
#include "system/parallel.h"

namespace {

using Kind = TerrainPiece::Kind;

// A sheet is what runs one way round, across sides that only two triangles share: a closed body, an open one
// or mere ground. Its volume tells which side of it is up.
class UndersideFinder {
 public:
  explicit UndersideFinder(const TerrainPiece& piece)
      : m_Piece(piece), m_Mesh(piece.mesh), m_Ups(piece.kinds.size()) {
    std::vector<char> isSeen(m_Ups.size());
    for (const int start : m_Mesh.GetTriangleIterator()) {
      if (isSeen[start] != 0) continue;
      const VRKRawCollint sheet = VRKWalkTriangles(m_Mesh, {start}, [&](int t, int next) {
        const auto [a, b] = m_Mesh.GetBar(t, next);
        return m_Mesh.CheckBar(a, b);
      });
      const int up = FindUp(sheet);
      for (const int t : sheet) {
        isSeen[t] = 1;
        m_Ups[t] = static_cast<signed char>(up);
      }
    }
  }

  // What is folded under its neighbour, and all that goes on from there. Rounding turns narrow triangles
  // over: nothing starts with them.
  VRKRawCollint Run() const {
    VRKRawCollint starts;
    for (const int t : m_Mesh.GetTriangleIterator())
      if (IsWide(t) && IsFoldedUnder(t)) starts.Append(t);
    return VRKWalkTriangles(m_Mesh, std::move(starts), [&](int t, int next) { return GoesOn(t, next); });
  }

 private:
  bool IsWide(int t) const {
    return m_Piece.kinds[t] == Kind::Surface && !std::ranges::binary_search(m_Piece.narrow, t);
  }
  double GetArea(int t) const { return VRKFacetDoubledArea(m_Mesh.GetTrianglePositions(t)).z; }
  // Seen from above, whichever way round the two run.
  bool GoesOn(int t, int next) const {
    if (m_Piece.kinds[next] != Kind::Surface) return false;
    const auto [a, b] = m_Mesh.GetBar(t, next);
    VRKRawCollint around;
    m_Mesh.GetEdgeTriangles(a, b, around);
    return around.Size() == 2 && (GetArea(t) * GetArea(next) > 0) == m_Mesh.CheckBar(a, b);
  }

  // By the volume over a level clear below it: that of open ground has the sign of its area, that of closed
  // bodies is the same over any level.
  int FindUp(const VRKRawCollint& triangles) const {
    if (std::none_of(triangles.begin(), triangles.end(), [&](int t) { return IsWide(t); })) return 0;
    HeightRange heights;
    for (const int t : triangles)
      for (const VRKMathPoint& p : m_Mesh.GetTrianglePositions(t)) heights.Add(p.z);
    const double rise = heights.high - heights.low, level = heights.low - (rise > 0 ? rise : 1);
    double volume = 0;
    for (const int t : triangles) {
      const auto [a, b, c] = m_Mesh.GetTrianglePositions(t);
      volume += GetArea(t) * ((a.z - level) + (b.z - level) + (c.z - level));
    }
    return volume < 0 ? -1 : 1;
  }

  // Whether a neighbour that runs the same way round reaches over this triangle's plane, and tells that it
  // faces down. Walls are narrow, and lean either way by their rounding.
  bool IsFoldedUnder(int t) const {
    const VRKMathVector normal = VRKFacetDoubledArea(m_Mesh.GetTrianglePositions(t));
    const VRKMathPoint onPlane = m_Mesh.GetTrianglePositions(t)[0];
    for (const int next : VRKTrianglesBeside(m_Mesh, t)) {
      const auto [a, b] = m_Mesh.GetBar(t, next);
      if (m_Mesh.GetBar(next, t) != std::array{b, a} || m_Ups[next] * normal.z >= 0) continue;
      if (IsWide(next) && m_Ups[next] * GetArea(next) < 0) continue;
      for (const VRKMathPoint& p : m_Mesh.GetTrianglePositions(next))
        if (Dot(normal, p - onPlane) / normal.z > 0) return true;
    }
    return false;
  }

  const TerrainPiece& m_Piece;
  const VRKIPolyMesh& m_Mesh;
  // By triangle, of its sheet: 1 where it runs counter-clockwise seen from above, −1 clockwise, 0 for mere
  // walls.
  std::vector<signed char> m_Ups;
};

}  // namespace

void RemoveUndersides(TerrainPiece& piece) {
  const VRKIPolyMesh& mesh = piece.mesh;
  bool hasUp = false, hasDown = false;
  for (const int t : mesh.GetTriangleIterator())
    if (piece.kinds[t] == Kind::Surface)
      (VRKFacetDoubledArea(mesh.GetTrianglePositions(t)).z > 0 ? hasUp : hasDown) = true;
  if (!hasUp || !hasDown) return;
  // Where a house has a gate, its floor goes on as the ground: that has nothing above it.
  const VRKRawCollint found = UndersideFinder(piece).Run();
  if (found.Size() == 0) return;
  const VRKPolyTriangleTree tree(mesh);
  VRKParallelFor(1, found.Size() + 1, [&](int i) {
    const int t = found[i];
    const VRKMathPoint middle = VRKFacetCentroid(mesh.GetTrianglePositions(t));
    const auto hits = tree.GetVerticalHits(middle.x, middle.y);
    if (!hits.empty() && hits.back().triangle != t) piece.kinds[t] = Kind::None;
  });
}
