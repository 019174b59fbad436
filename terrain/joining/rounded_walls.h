#pragma once

#include <vector>

#include "joining/common_places.h"

// Upright faces whose points were written with few digits lean a little, or have corners beside their line.
// Where such a wall does not fit as it is, its triangles become walls.
void FindRoundedWalls(const JoiningLimits& limits, std::vector<TerrainPiece>& pieces, CommonPlaces& places);
