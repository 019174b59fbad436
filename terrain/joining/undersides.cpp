#include "joining/undersides.h"

#include <algorithm>

#include "joining/height_range.h"
#include "mesh/facet_geometry.h"
#include "mesh_tools/triangle_walk.h"

namespace {

using Kind = TerrainPiece::Kind;

// A sheet is what runs one way round. Its volume tells which side of it is up: it may be a closed body, an
// open one or mere ground, and its triangles may run either way round.
class UndersideFinder {
 public:
  explicit UndersideFinder(const TerrainPiece& piece)
      : m_Piece(piece), m_Mesh(piece.mesh), m_Sides(piece.kinds.size()) {
    std::vector<char> isSeen(m_Sides.size());
    for (const int start : m_Mesh.GetTriangleIterator()) {
      if (isSeen[start] != 0) continue;
      const VRKRawCollint sheet =
          VRKWalkTriangles(m_Mesh, {start}, [&](int t, int next) { return AreOfOneSheet(t, next); });
      const bool isTurned = GetVolume(sheet) < 0;
      for (const int t : sheet) {
        isSeen[t] = 1;
        if (m_Piece.kinds[t] == Kind::Surface) m_Sides[t] = (GetArea(t) > 0) != isTurned ? Up : Down;
      }
    }
  }

  // What is folded under its neighbour, and all that goes on from there. Rounding turns narrow triangles
  // over: nothing starts with them.
  VRKRawCollint Run() const {
    VRKRawCollint starts;
    for (const int t : m_Mesh.GetTriangleIterator())
      if (m_Sides[t] == Down && !IsNarrow(t) && IsFoldedUnder(t)) starts.Append(t);
    return VRKWalkTriangles(m_Mesh, std::move(starts),
                            [&](int t, int next) { return m_Sides[next] == Down && AreOfOneSheet(t, next); });
  }

 private:
  enum Side : char { Upright, Up, Down };

  bool IsNarrow(int t) const { return std::ranges::binary_search(m_Piece.narrow, t); }
  bool AreOfOneSheet(int t, int next) const {  // neighbours
    const auto [a, b] = m_Mesh.GetBar(t, next);
    return m_Mesh.CheckBar(a, b);
  }
  double GetArea(int t) const { return VRKFacetDoubledArea(m_Mesh.GetTrianglePositions(t)).z; }
  // Over a level clear below it: that of open ground has the sign of its area, that of closed bodies is the
  // same over any level.
  double GetVolume(const VRKRawCollint& sheet) const {
    HeightRange heights;
    for (const int t : sheet)
      for (const VRKMathPoint& p : m_Mesh.GetTrianglePositions(t)) heights.Add(p.z);
    const double rise = heights.high - heights.low, level = heights.low - (rise > 0 ? rise : 1);
    double volume = 0;
    for (const int t : sheet) {
      const auto [a, b, c] = m_Mesh.GetTrianglePositions(t);
      volume += GetArea(t) * ((a.z - level) + (b.z - level) + (c.z - level));
    }
    return volume;
  }
  // Whether a neighbour reaches over its plane. Walls are narrow, and lean either way by their rounding.
  bool IsFoldedUnder(int t) const {
    const VRKMathVector normal = VRKFacetDoubledArea(m_Mesh.GetTrianglePositions(t));
    const VRKMathPoint onPlane = m_Mesh.GetTrianglePositions(t)[0];
    for (const int next : VRKTrianglesBeside(m_Mesh, t)) {
      if ((m_Sides[next] == Down && !IsNarrow(next)) || !AreOfOneSheet(t, next)) continue;
      for (const VRKMathPoint& p : m_Mesh.GetTrianglePositions(next))
        if (Dot(normal, p - onPlane) / normal.z > 0) return true;
    }
    return false;
  }

  const TerrainPiece& m_Piece;
  const VRKIPolyMesh& m_Mesh;
  std::vector<Side> m_Sides;  // by triangle
};

}  // namespace

void RemoveUndersides(TerrainPiece& piece) {
  const VRKIPolyMesh& mesh = piece.mesh;
  bool hasUp = false, hasDown = false;
  for (const int t : mesh.GetTriangleIterator())
    if (piece.kinds[t] == Kind::Surface)
      (VRKFacetDoubledArea(mesh.GetTrianglePositions(t)).z > 0 ? hasUp : hasDown) = true;
  if (!hasUp || !hasDown) return;
  for (const int t : UndersideFinder(piece).Run()) piece.kinds[t] = Kind::None;
}
