#pragma once

#include "joining/piece.h"

// Takes undersides for no ground or roof: the floors of houses, also of those that the end of a sheet has cut
// open or that share their feet with the ground, and what hangs over. The triangles of a body may run either
// way round. What has nothing above it stays.
void RemoveUndersides(TerrainPiece& piece);
