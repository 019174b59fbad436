#pragma once

#include <vector>

#include "joining/common_places.h"

// Lets points of different pieces share a place where they are one. Surfaces of different heights that were
// drawn a hair apart keep that hair, and each body its details, where it fits its neighbours.
void JoinPlaces(const std::vector<TerrainPiece>& pieces, const JoiningLimits& limits, CommonPlaces& places);
