#pragma once

#include <vector>

#include "joining/common_places.h"

// Finds where bodies do not fit their neighbours yet: where a point lies within reach of an open side and is
// no end of it, where rounding has turned narrow triangles over, and where the top of a wall stands a hair
// beside its foot. A side is open as long as all triangles that have it lie on one side of it, or are the
// same one, as in files that overlap. What has the same points on both sides fits, and stays as it is,
// however small its details are.
void FindMisfits(const std::vector<TerrainPiece>& pieces, const JoiningLimits& limits, CommonPlaces& places);
