/*
 * Turns the surface triangles of all pieces into faces whose corners refer to shared places. The
 * constructor first lists a point for each vertex, then finds on several threads which sides run
 * past other places, and last builds the faces one after another, as they append to the same
 * vectors. Each outline grows corner by corner, and tips without width are taken off on the way
 * and once more where it closes.
 */
#include "joining/faces.h"

#include <cmath>

#include "mesh/facet_geometry.h"
#include "system/parallel_collect.h"

namespace {

using Kind = TerrainPiece::Kind;

struct DividedSide {
  int triangle, corner;
  std::vector<int> between;  // places
};

std::vector<DividedSide> FindDividedSides(const TerrainPiece& piece, int number, const CommonPlaces& places,
                                          const CommonLines& lines) {
  return VRKParallelCollect<DividedSide>(
      1, piece.mesh.GetMaxTriangleIndex() + 1, [&](int t, std::vector<DividedSide>& found) {
        if (piece.kinds[t] != Kind::Surface) return;
        const std::array<int, 3> corners = piece.mesh.GetTriangle(t);
        for (int k = 0; k < 3; ++k)
          if (auto between =
                  lines.GetBetween(places.Get(number, corners[k]), places.Get(number, corners[(k + 1) % 3]));
              !between.empty())
            found.push_back({t, k, std::move(between)});
      });
}

}  // namespace

TerrainFaces::TerrainFaces(const std::vector<TerrainPiece>& pieces, const CommonPlaces& places,
                           const CommonLines& lines) {
  std::vector<int> firstPoints;  // by piece
  for (int number = 0; const TerrainPiece& piece : pieces) {
    // Vertex v of a piece is point firstPoints + v. If the first piece has 4 vertices, its entry
    // is -1 and that of the second is 3, whose vertex 1 is then point 4. This needs vertex numbers
    // without gaps.
    firstPoints.push_back(static_cast<int>(points.size()) - 1);  // vertices count from 1
    for (const int v : piece.mesh.GetVertexIterator())
      points.push_back({places.Get(number, v), piece.mesh.GetVertexPosition(v).z});
    ++number;
  }
  std::vector<std::vector<DividedSide>> sidesByPiece(pieces.size());
  VRKParallelFor(0, static_cast<int>(pieces.size()), [&](int number) {
    sidesByPiece[number] = FindDividedSides(pieces[number], number, places, lines);
  });
  for (int number = 0; const TerrainPiece& piece : pieces) {
    const std::vector<DividedSide>& sides = sidesByPiece[number];
    for (auto side = sides.begin(); const int t : piece.mesh.GetTriangleIterator()) {
      std::array<std::span<const int>, 3> between;
      // The cursor only moves forward, so the sides must come in the order of the triangles. The
      // spans borrow from sidesByPiece, which outlives them.
      for (; side != sides.end() && side->triangle == t; ++side) between[side->corner] = side->between;
      if (piece.kinds[t] != Kind::Surface) continue;
      std::array<int, 3> corners = piece.mesh.GetTriangle(t);
      for (int& corner : corners) corner += firstPoints[number];
      AddFace(corners, between, VRKFacetDoubledArea(piece.mesh.GetTrianglePositions(t)).z < 0, places);
    }
    ++number;
  }
}

void TerrainFaces::AddFace(const std::array<int, 3>& corners,
                           const std::array<std::span<const int>, 3>& between, bool isClockwise,
                           const CommonPlaces& places) {
  const auto [a, b, c] = corners;
  if (points[a].place == points[b].place || points[b].place == points[c].place ||
      points[c].place == points[a].place)
    return;  // it had no width but that of the rounding
  int first = static_cast<int>(m_Corners.size());
  for (int k = 0; k < 3; ++k) {
    // Copies, since points may move in memory when it grows below.
    const Point from = points[corners[k]], to = points[corners[(k + 1) % 3]];
    const VRKMathPoint2D start = places[from.place].position;
    const VRKMathVector2D way = places[to.place].position - start;
    AddCorner(corners[k], first);
    for (const int place : between[k]) {
      // The share of the way at the foot of the place on the side. On a side from (0, 0) to (10,
      // 0) that rises from 2 to 4, a place at (4, 0.1) has the share 0.4 and the height 2.8.
      const double along = Dot(places[place].position - start, way) / Dot(way, way);
      points.push_back({place, std::lerp(from.z, to.z, along)});
      AddCorner(static_cast<int>(points.size()) - 1, first);
    }
  }
  first = CloseOutline(first);
  const int end = static_cast<int>(m_Corners.size());
  // With fewer than three corners left there is no face, and what remains in m_Corners belongs to
  // none.
  if (end - first > 2) faces.push_back({first, end, isClockwise});
}

// Both sides at a sharp corner may go through the same place: the tip beyond it has no width.
void TerrainFaces::AddCorner(int point, int first) {
  // After places 5 and 8, another 5 removes the 8 and is not added itself, so the earlier point
  // keeps its height. Corners before `first` belong to former faces and are not touched.
  const int end = static_cast<int>(m_Corners.size());
  if (end - first > 1 && points[m_Corners[end - 2]].place == points[point].place)
    m_Corners.pop_back();
  else
    m_Corners.push_back(point);
}

// Removes such tips at the last and the first corner, and returns the first one that is left.
int TerrainFaces::CloseOutline(int first) {
  // Whether this adds the first corner or removes a tip, the outline then ends at the place where
  // it began, and that repeat goes.
  AddCorner(m_Corners[first], first);
  m_Corners.pop_back();  // the first one again
  // Places 1 2 3 4 2 become 2 3 4: the tip at 1 is skipped by moving `first`, and the last 2 is
  // dropped.
  while (static_cast<int>(m_Corners.size()) - first > 2 &&
         points[m_Corners.back()].place == points[m_Corners[first + 1]].place) {
    m_Corners.pop_back();
    ++first;
  }
  return first;
}
