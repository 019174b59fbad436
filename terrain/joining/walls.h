#pragma once

#include <vector>

#include "joining/faces.h"
#include "joining/wall_levels.h"
#include "joining/wall_lines.h"

using WallTriangle = std::array<TerrainFaces::Point, 3>;

// A wall is what lies between the surfaces on its two sides: foundations, skirts and parapets end there, and
// what is missing is filled. Where there is a surface on one side only, it stays as it is.
std::vector<WallTriangle> MakeWalls(const TerrainFaces& faces, const WallLines& lines,
                                    const WallLevels& levels);
