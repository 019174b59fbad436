/*
 * Finds the upright walls that close gaps between surfaces, and cuts them into triangles.
 * FindSides sorts the sides of faces to the left and right of each line, and FindWalls spans a
 * wall between the two, or from a lone surface to the foot and top of what stands there.
 * WallTriangles must be built from the complete list of walls before it is asked for the triangles
 * of one, since it splits upright sides at the ends of the others.
 */
#include "joining/walls.h"

#include <algorithm>

namespace {

using Point = TerrainWall::Point;
using Ends = TerrainWall::Ends;

// The surfaces on one side of a line.
struct Side {
  Ends first;  // of those that lie over each other the first one counts
  std::array<HeightRange, 2> heights;

  bool IsEmpty() const { return heights[0].IsEmpty(); }
  void Add(const Ends& surface) {
    if (IsEmpty()) first = surface;
    for (int end = 0; end < 2; ++end) heights[end].Add(surface[end].z);
  }
  bool Touches(const Side& other) const {
    return heights[0].Touches(other.heights[0], 0) && heights[1].Touches(other.heights[1], 0);
  }
};

// By line: left and right, seen from its first place.
std::vector<std::array<Side, 2>> FindSides(const TerrainFaces& faces, const WallLines& lines) {
  std::vector<std::array<Side, 2>> sides(lines.Get().size());
  if (sides.empty()) return sides;
  for (const TerrainFaces::Face& face : faces.faces)
    faces.ForEachSide(face, [&](int from, int to) {
      const Point &a = faces.points[from], &b = faces.points[to];
      if (!lines.HasEndAt(a.place) || !lines.HasEndAt(b.place)) return;
      // Both cases store the end at the smaller place first, so the two sides of a line can be
      // compared end by end.
      if (const int number = lines.Find(a.place, b.place); number >= 0)
        a.place < b.place ? sides[number][0].Add({a, b}) : sides[number][1].Add({b, a});
    });
  return sides;
}

// Below the side of the surface and above it.
void AddWallsAtBorder(const Ends& side, const std::array<HeightRange, 2>& heights, const WallLevels& levels,
                      std::vector<TerrainWall>& walls) {
  // The surface bounds both: a foot does not rise above it and a top does not sink below it. For a
  // surface at 10 and a wall from 7 to 10 the foot is at 7 and the top at 10; that second wall has
  // no height and FindWalls drops it.
  Ends foot = side, top = side;
  for (int end = 0; end < 2; ++end) {
    foot[end].z = std::min(levels.Get(side[end].place, heights[end].low), side[end].z);
    top[end].z = std::max(levels.Get(side[end].place, heights[end].high), side[end].z);
  }
  walls.push_back({side, foot, true});
  walls.push_back({side, top, true});
}

bool IsBelow(const Point& p, const Point& q) {
  return std::pair(p.place, p.z) < std::pair(q.place, q.z);
}

}  // namespace

// A seam is a wall only where it joins surfaces of different heights.
std::vector<TerrainWall> FindWalls(const TerrainFaces& faces, const WallLines& lines,
                                   const WallLevels& levels) {
  const std::vector<std::array<Side, 2>> sides = FindSides(faces, lines);
  std::vector<TerrainWall> walls;
  for (std::size_t i = 0; i < sides.size(); ++i) {
    const std::array<HeightRange, 2>& heights = lines.Get()[i].heights;
    const auto& [left, right] = sides[i];
    const bool isSeam = heights[0].IsEmpty();
    if (!left.IsEmpty() && !right.IsEmpty()) {
      // Surfaces at a seam must overlap in height at both ends to need no wall; a gap at one end
      // is enough for one.
      if (!isSeam || !left.Touches(right)) walls.push_back({left.first, right.first, false});
    } else if (!isSeam && !left.IsEmpty()) {
      AddWallsAtBorder(left.first, heights, levels, walls);
    } else if (!isSeam && !right.IsEmpty()) {
      // Ends and heights are swapped together, which puts the surface on the left of `from`, as
      // for the other side.
      AddWallsAtBorder({right.first[1], right.first[0]}, {heights[1], heights[0]}, levels, walls);
    }
  }
  std::erase_if(walls, [](const TerrainWall& wall) { return wall.isAtBorder && !wall.HasHeight(); });
  return walls;
}

WallTriangles::WallTriangles(const std::vector<TerrainWall>& walls) {
  for (const TerrainWall& wall : walls)
    for (const Ends& ends : {wall.from, wall.to}) m_Points.insert(m_Points.end(), ends.begin(), ends.end());
  std::ranges::sort(m_Points, IsBelow);
  // Enough for equality, as in sorted order the second point cannot be below the first.
  const auto areEqual = [](const Point& p, const Point& q) { return !IsBelow(p, q); };
  m_Points.erase(std::unique(m_Points.begin(), m_Points.end(), areEqual), m_Points.end());
}

// Lists the points from `from` to `to` at one end, both included. The wall must be one of those
// given to the constructor: otherwise its own ends may be missing here, and Get relies on at least
// one point.
std::vector<WallTriangles::Corner> WallTriangles::GetUprightSide(const TerrainWall& wall, int end) const {
  const auto [low, high] = std::minmax(wall.from[end], wall.to[end], IsBelow);
  std::vector<Corner> side;
  for (auto point = std::ranges::lower_bound(m_Points, low, IsBelow);
       point != m_Points.end() && !IsBelow(high, *point); ++point)
    side.push_back({end, *point});
  if (wall.to[end].z < wall.from[end].z) std::ranges::reverse(side);
  return side;
}

std::vector<std::array<WallTriangles::Corner, 3>> WallTriangles::Get(const TerrainWall& wall) const {
  const std::array sides{GetUprightSide(wall, 0), GetUprightSide(wall, 1)};
  std::vector<std::array<Corner, 3>> triangles;
  std::array<std::size_t, 2> at{};
  const auto isDone = [&](int side) { return at[side] + 1 == sides[side].size(); };
  while (!isDone(0) || !isDone(1)) {
    // Compares the shares of the two sides already passed, without division, so that the triangles
    // climb evenly. Sides of 2 and 3 points advance first on side 0, then twice on side 1: three
    // triangles, one for each step. A wall without height has one point on each side and gives
    // none.
    const bool isSecondBehind = at[1] * sides[0].size() < at[0] * sides[1].size();
    const int next = isDone(0) || (isSecondBehind && !isDone(1)) ? 1 : 0;
    const Corner &a = sides[0][at[0]], &b = sides[1][at[1]];
    triangles.push_back({b, a, sides[next][++at[next]]});
  }
  return triangles;
}
