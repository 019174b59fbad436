/*
 * Turns the narrow triangles of all pieces into lines between neighbouring common places and
 * gathers on each line the heights that its walls cover. The constructor moves the corners to
 * their common places and picks the triangles, AddTriangle cuts them at the places they pass, and
 * AddPart merges what falls on the same line. Everything happens during construction; afterwards
 * the lines are only read.
 */
#include "joining/wall_lines.h"

#include <algorithm>

#include "joining/upright_triangle.h"

namespace {

using Kind = TerrainPiece::Kind;

// Ground beside a wall may lose its width where places were joined, or a side goes through the corner beside
// it: what is left is a seam.
bool HasNoWidth(const std::array<VRKMathPoint, 3>& corners, const std::array<int, 3>& atPlaces,
                const CommonPlaces& places, const CommonLines& lines) {
  if (std::ranges::none_of(atPlaces, [&](int place) { return places[place].isAtWall; })) return false;
  if (atPlaces[0] == atPlaces[1] || atPlaces[1] == atPlaces[2] || atPlaces[2] == atPlaces[0]) return true;
  const UprightTriangle triangle(corners);
  const int first = triangle.GetFirstCorner();
  const std::vector<int> between = lines.GetBetween(atPlaces[first], atPlaces[(first + 1) % 3]);
  return std::ranges::find(between, atPlaces[triangle.GetCornerBetween()]) != between.end();
}

}  // namespace

WallLines::WallLines(const std::vector<TerrainPiece>& pieces, const CommonPlaces& places,
                     const CommonLines& lines)
    : m_HeightsAt(static_cast<std::size_t>(places.GetCount()), -1) {
  for (int number = 0; const TerrainPiece& piece : pieces) {
    for (const int t : piece.narrow) {
      if (piece.kinds[t] == Kind::None) continue;
      std::array<VRKMathPoint, 3> corners = piece.mesh.GetTrianglePositions(t);
      std::array<int, 3> atPlaces = piece.mesh.GetTriangle(t);
      for (int k = 0; k < 3; ++k) {
        atPlaces[k] = places.Get(number, atPlaces[k]);
        const VRKMathPoint2D& p = places[atPlaces[k]].position;
        // Only the plan position is shared. The height stays that of the piece, since a wall has
        // several heights at one place.
        corners[k] = {p.x, p.y, corners[k].z};
      }
      // A surface counts only once it has lost its width, and then as a seam: no kind but Wall
      // brings heights along.
      if (piece.kinds[t] != Kind::Surface || HasNoWidth(corners, atPlaces, places, lines))
        AddTriangle(corners, atPlaces, piece.kinds[t] == Kind::Wall, places, lines);
    }
    ++number;
  }
}

// Cut from place to place.
void WallLines::AddTriangle(const std::array<VRKMathPoint, 3>& corners, const std::array<int, 3>& atPlaces,
                            bool isWall, const CommonPlaces& places, const CommonLines& lines) {
  const UprightTriangle triangle(corners);
  const int first = triangle.GetFirstCorner();
  std::vector<int> along{atPlaces[first]};
  for (const int next : {atPlaces[triangle.GetCornerBetween()], atPlaces[(first + 1) % 3]}) {
    if (next == along.back()) continue;
    const std::vector<int> between = lines.GetBetween(along.back(), next);
    along.insert(along.end(), between.begin(), between.end());
    along.push_back(next);
  }
  // The heights are those of the triangle above the place. With both ends at 0 and the corner
  // between them 4 high at share 0.5, a place at share 0.25 gets 0 to 2.
  const auto getHeights = [&](int place) {
    if (!isWall) return HeightRange{};
    return triangle.GetHeights(triangle.GetShare({places[place].position.x, places[place].position.y, 0}));
  };
  for (std::size_t i = 1; i < along.size(); ++i)
    AddPart(along[i - 1], along[i], getHeights(along[i - 1]), getHeights(along[i]));
}

void WallLines::AddPart(int from, int to, const HeightRange& atFrom, const HeightRange& atTo) {
  // Both directions must find the same line, so the smaller place goes first and the heights
  // change ends with it.
  if (from > to) return AddPart(to, from, atTo, atFrom);
  int number = Find(from, to);
  if (number < 0) {
    number = static_cast<int>(m_Lines.size());
    m_Lines.push_back({{from, to}, {}});
    // Stored with 1 added, so that 0 can mean that there is no such line.
    m_Numbers.Insert({from, to}, number + 1);
  }
  Line& line = m_Lines[number];
  line.heights[0].Add(atFrom);
  line.heights[1].Add(atTo);
  for (int end = 0; end < 2; ++end) {
    double& height = m_HeightsAt[line.places[end]];
    // Taken from all triangles gathered so far: parts from 0 to 2 and from 2 to 5 make a wall 5
    // high. The 0 lifts the initial −1, by which HasEndAt knows that a line ends here.
    height = std::max({height, 0.0, line.heights[end].high - line.heights[end].low});
  }
}
