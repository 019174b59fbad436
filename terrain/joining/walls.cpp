#include "joining/walls.h"

#include <algorithm>

namespace {

using Point = TerrainFaces::Point;
using Ends = std::array<Point, 2>;  // of a line

struct Wall {
  Ends from, to;  // from the surface on its left to that on its right, or from its foot to its top

  bool HasHeight() const { return from[0].z != to[0].z || from[1].z != to[1].z; }
};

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
      if (const int number = lines.Find(a.place, b.place); number >= 0)
        a.place < b.place ? sides[number][0].Add({a, b}) : sides[number][1].Add({b, a});
    });
  return sides;
}

// A seam is a wall only where it joins surfaces of different heights.
std::vector<Wall> FindWalls(const TerrainFaces& faces, const WallLines& lines, const WallLevels& levels) {
  const std::vector<std::array<Side, 2>> sides = FindSides(faces, lines);
  std::vector<Wall> walls;
  for (std::size_t i = 0; i < sides.size(); ++i) {
    const auto& [places, heights] = lines.Get()[i];
    const auto& [left, right] = sides[i];
    const bool isSeam = heights[0].IsEmpty();
    if (left.IsEmpty() || right.IsEmpty()) {
      if (isSeam) continue;
      Wall& wall = walls.emplace_back();
      for (int end = 0; end < 2; ++end) {
        wall.from[end] = {places[end], levels.Get(places[end], heights[end].low)};
        wall.to[end] = {places[end], levels.Get(places[end], heights[end].high)};
      }
    } else if (!isSeam || !left.Touches(right)) {
      walls.push_back({left.first, right.first});
    }
  }
  std::erase_if(walls, [](const Wall& wall) { return !wall.HasHeight(); });
  return walls;
}

bool IsBelow(const Point& p, const Point& q) {
  return std::pair(p.place, p.z) < std::pair(q.place, q.z);
}

// All ends of walls, which others may pass at their upright sides: by place, then by height.
std::vector<Point> GetEnds(const std::vector<Wall>& walls) {
  std::vector<Point> points;
  for (const Wall& wall : walls)
    for (const Ends& ends : {wall.from, wall.to}) points.insert(points.end(), ends.begin(), ends.end());
  std::ranges::sort(points, IsBelow);
  const auto areEqual = [](const Point& p, const Point& q) { return !IsBelow(p, q); };
  points.erase(std::unique(points.begin(), points.end(), areEqual), points.end());
  return points;
}

std::vector<Point> GetUprightSide(const std::vector<Point>& points, const Point& from, const Point& to) {
  if (to.z < from.z) {
    std::vector<Point> side = GetUprightSide(points, to, from);
    std::ranges::reverse(side);
    return side;
  }
  return {std::ranges::lower_bound(points, from, IsBelow), std::ranges::upper_bound(points, to, IsBelow)};
}

}  // namespace

std::vector<WallTriangle> MakeWalls(const TerrainFaces& faces, const WallLines& lines,
                                    const WallLevels& levels) {
  const std::vector<Wall> walls = FindWalls(faces, lines, levels);
  const std::vector<Point> points = GetEnds(walls);
  std::vector<WallTriangle> triangles;
  for (const Wall& wall : walls) {
    const std::array sides{GetUprightSide(points, wall.from[0], wall.to[0]),
                           GetUprightSide(points, wall.from[1], wall.to[1])};
    std::array<std::size_t, 2> at{};
    const auto isDone = [&](int side) { return at[side] + 1 == sides[side].size(); };
    while (!isDone(0) || !isDone(1)) {
      const bool isSecondBehind = at[1] * sides[0].size() < at[0] * sides[1].size();
      const int next = isDone(0) || (isSecondBehind && !isDone(1)) ? 1 : 0;
      const Point &a = sides[0][at[0]], &b = sides[1][at[1]];
      triangles.push_back({a, b, sides[next][++at[next]]});
    }
  }
  return triangles;
}
