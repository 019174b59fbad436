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
    firstPoints.push_back(static_cast<int>(points.size()) - 1);  // vertices count from 1
    for (const int v : piece.mesh.GetVertexIterator())
      points.push_back({places.Get(number, v), piece.mesh.GetVertexPosition(v).z});
    ++number;
  }
  const auto addBetween = [&](int from, int to, const std::vector<int>& between) {
    const VRKMathPoint2D start = places[points[from].place].GetPosition();
    const VRKMathVector2D way = places[points[to].place].GetPosition() - start;
    for (const int place : between) {
      const double along = Dot(places[place].GetPosition() - start, way) / Dot(way, way);
      m_Corners.push_back(static_cast<int>(points.size()));
      points.push_back({place, std::lerp(points[from].z, points[to].z, along)});
    }
  };
  for (int number = 0; const TerrainPiece& piece : pieces) {
    const std::vector<DividedSide> sides = FindDividedSides(piece, number, places, lines);
    for (auto side = sides.begin(); const int t : piece.mesh.GetTriangleIterator()) {
      if (piece.kinds[t] != Kind::Surface) continue;
      while (side != sides.end() && side->triangle < t) ++side;
      const int first = static_cast<int>(m_Corners.size());
      std::array<int, 3> corners = piece.mesh.GetTriangle(t);
      for (int& corner : corners) corner += firstPoints[number];
      const auto [a, b, c] = corners;
      if (points[a].place == points[b].place || points[b].place == points[c].place ||
          points[c].place == points[a].place)
        continue;  // it had no width but that of the rounding
      for (int k = 0; k < 3; ++k) {
        m_Corners.push_back(corners[k]);
        if (side != sides.end() && side->triangle == t && side->corner == k)
          addBetween(corners[k], corners[(k + 1) % 3], side++->between);
      }
      const bool isClockwise = VRKFacetDoubledArea(piece.mesh.GetTrianglePositions(t)).z < 0;
      faces.push_back({first, static_cast<int>(m_Corners.size()), isClockwise});
    }
    ++number;
  }
}
