/*
 * Finds strips of steep, narrow triangles that stand for walls, and makes walls of them. A strip
 * grows from one narrow triangle to the next and is judged as a whole, since one triangle may show
 * the upright side and another the turn. Pieces are searched in parallel while kinds and places
 * are only read; the changes follow in one thread.
 */
#include "joining/rounded_walls.h"

#include <algorithm>
#include <cmath>

#include "joining/upright_triangle.h"
#include "mesh/facet_geometry.h"
#include "mesh_tools/triangle_walk.h"
#include "system/parallel.h"

namespace {

using Kind = TerrainPiece::Kind;

bool HasWidth(Kind kind) {
  return kind == Kind::Surface || kind == Kind::None;
}

class RoundedWallFinder {
 public:
  RoundedWallFinder(const TerrainPiece& piece, int number, double reach, const CommonPlaces& places)
      : m_Piece(piece), m_Number(number), m_Reach(reach), m_Places(places) {}

  std::vector<VRKRawCollint> Run() {  // triangles
    std::vector<VRKRawCollint> walls;
    const auto hasWidth = [&](int t) { return HasWidth(m_Piece.kinds[t]); };
    if (std::ranges::none_of(m_Piece.narrow, hasWidth)) return walls;
    std::vector<char> isSeen(m_Piece.kinds.size());
    for (const int start : m_Piece.narrow) {
      if (isSeen[start] != 0 || !HasWidth(m_Piece.kinds[start]) || !IsSteep(start)) continue;
      bool isBesideSteepGround = false;
      // Seams and walls among the narrow triangles may be passed through, though none starts a
      // strip. Wider steep ground is noted, but ends the strip.
      VRKRawCollint strip = VRKWalkTriangles(m_Piece.mesh, {start}, [&](int t) {
        if (!IsSteep(t)) return false;
        // Needs the list in ascending order, as the search in the turned ones does below.
        const bool isNarrow = std::ranges::binary_search(m_Piece.narrow, t);
        isBesideSteepGround |= !isNarrow;
        return isNarrow;
      });
      for (const int t : strip) isSeen[t] = 1;
      if (IsWall(strip, isBesideSteepGround)) walls.push_back(std::move(strip));
    }
    return walls;
  }

 private:
  // Multiplied, not divided, so that an upright triangle passes and one without area does not. A
  // normal of (3, 4, 0.4) is steep, as 5 > 4; with 0.5 for z it is not.
  bool IsSteep(int t) const {
    constexpr double kSteep = 10;  // slope
    const VRKMathVector normal = VRKFacetDoubledArea(m_Piece.mesh.GetTrianglePositions(t));
    return std::hypot(normal.x, normal.y) > kSteep * std::abs(normal.z);
  }

  // It stands upright if any part does, if it stands on the ground of another piece, which lies higher or
  // lower, or if it leans outwards over its own. Steep slivers of scanned ground are lower, or have no foot.
  bool IsWall(const VRKRawCollint& strip, bool isBesideSteepGround) const {
    bool hasUprightSide = false, hasCornerAboveFoot = false, isTurned = false, isOnOtherGround = false;
    for (const int t : strip) {
      const UprightTriangle triangle(m_Piece.mesh.GetTrianglePositions(t));
      const bool isHigh = triangle.GetRise() >= UprightTriangle::kLowest * m_Reach;
      hasUprightSide |= isHigh && triangle.HasUprightSide(0);
      hasCornerAboveFoot |= isHigh && triangle.HasUprightSide(2 * m_Reach);
      isTurned |= std::ranges::binary_search(m_Piece.turned, t);
      for (const int v : m_Piece.mesh.GetTriangle(t)) isOnOtherGround |= IsOnOtherGround(v);
    }
    // Steep ground beside the strip may bring both about by itself. Then only a turned triangle
    // counts, together with a corner above the foot.
    if (isBesideSteepGround) hasUprightSide = isOnOtherGround = false;
    return hasUprightSide || (hasCornerAboveFoot && (isTurned || isOnOtherGround));
  }

  // With a reach of 0.1, heights of 5 and 5.3 at one place tell of other ground. At a known wall
  // they differ anyway and tell nothing.
  bool IsOnOtherGround(int vertex) const {
    const CommonPlaces::Place& place = m_Places[m_Places.GetOwn(m_Number, vertex)];
    return !place.isAtWall && place.heights.high - place.heights.low > m_Reach;
  }

  const TerrainPiece& m_Piece;
  const int m_Number;
  const double m_Reach;
  const CommonPlaces& m_Places;
};

}  // namespace

void FindRoundedWalls(const JoiningLimits& limits, std::vector<TerrainPiece>& pieces, CommonPlaces& places) {
  std::vector<std::vector<VRKRawCollint>> walls(pieces.size());
  VRKParallelFor(0, static_cast<int>(pieces.size()), [&](int number) {
    walls[number] =
        RoundedWallFinder(pieces[number], number, limits.reachByPiece[number].inPlan, places).Run();
  });
  // Only after all searches: a place marked here as at a wall would no longer count as other
  // ground for a neighboring piece.
  for (int number = 0; TerrainPiece & piece : pieces) {
    for (const VRKRawCollint& wall : walls[number])
      for (const int t : wall) {
        piece.kinds[t] = Kind::Wall;
        for (const int v : piece.mesh.GetTriangle(t)) {
          CommonPlaces::Place& place = places[places.GetOwn(number, v)];
          // Foot and top may share a place, whose range then spans the wall.
          place.heights.Add(piece.mesh.GetVertexPosition(v).z);
          place.isAtWall = place.isOnSeam = place.isAtMisfit = true;
        }
      }
    ++number;
  }
}
