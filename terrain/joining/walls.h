#pragma once

#include <vector>

#include "joining/faces.h"
#include "joining/wall_levels.h"
#include "joining/wall_lines.h"

// What stands upright on one line of the plan. Between the surfaces on its two sides it reaches from one to
// the other: foundations, skirts and parapets end there, and what is missing is filled. Where there is a
// surface on one side only, it stays as it is, from there to its foot or to its top.
struct TerrainWall {
  using Point = TerrainFaces::Point;
  using Ends = std::array<Point, 2>;

  Ends from, to;
  bool isAtBorder;  // the surface on the left of `from` is the only one

  // Not where one surface covers it, as a roof with eaves or the deck of a bridge.
  bool HasHeight() const { return from[0].z != to[0].z || from[1].z != to[1].z; }
};

std::vector<TerrainWall> FindWalls(const TerrainFaces& faces, const WallLines& lines,
                                   const WallLevels& levels);

// Triangles of walls. At their upright sides they pass the ends of other walls.
class WallTriangles {
 public:
  struct Corner {
    int end;  // of the wall: 0 or 1
    TerrainFaces::Point point;
  };

  explicit WallTriangles(const std::vector<TerrainWall>& walls);

  // They run from the second end of `from` to the first.
  std::vector<std::array<Corner, 3>> Get(const TerrainWall& wall) const;

 private:
  std::vector<Corner> GetUprightSide(const TerrainWall& wall, int end) const;

  std::vector<TerrainFaces::Point> m_Points;  // by place, then by height
};
