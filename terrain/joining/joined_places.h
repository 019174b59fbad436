#pragma once

#include <vector>

#include "joining/common_places.h"

// Lets points share a place where they are one. Surfaces of different heights that were drawn a hair apart
// keep that hair. Points of one body are one only where it does not fit: else it keeps its details.
void JoinPlaces(const std::vector<TerrainPiece>& pieces, const JoiningLimits& limits, CommonPlaces& places);
