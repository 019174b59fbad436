#pragma once

#include <vector>

#include "joining/common_places.h"

// Finds where bodies do not fit their neighbours yet. A side is open as long as
// all triangles that have it lie on one side of it, or are the same one, as in files that overlap. Where a
// point lies within reach of one and is no end of it, both are at a misfit, and so are points of narrow
// triangles that rounding has turned over. What has the same points on both sides fits, and stays as it is,
// however small its details are.
void FindMisfits(const std::vector<TerrainPiece>& pieces, const JoiningLimits& limits, CommonPlaces& places);
