#pragma once

#include <vector>

#include "joining/common_places.h"
#include "joining/faces.h"
#include "joining/limits.h"
#include "joining/wall_lines.h"

// Heights of surfaces at walls that are one. As points of the plan they may differ a little from piece to
// piece, as far as these are rounded, and by a tenth of the wall at most. What is lower than the last digits
// of the plan is no wall: so high stand points that were computed on two sides of an edge.
class WallLevels {
 public:
  // Borrows the walls.
  WallLevels(const TerrainFaces& faces, const WallLines& walls, const CommonPlaces& places,
             const JoiningLimits& limits);

  double Get(int place, double z) const;  // the same where there is no such level
  void ApplyTo(TerrainFaces& faces) const;

 private:
  struct Level {
    int place;
    double height;  // of the first point that has it
    int point;
    HeightRange range{};
  };

  void JoinLevels(const CommonPlaces& places, double lastDigits);

  const WallLines& m_Walls;
  std::vector<Level> m_Levels;  // by place, then by height
};
