#pragma once

#include "joining/piece.h"

// Takes undersides for no ground or roof: the floors of houses, also of those that the end of a sheet has cut
// open or that share their feet with the ground, and what lies under a deck. The triangles of a body may run
// either way round. What has nothing of its own body above it stays. Knows bodies and narrow triangles.
void RemoveUndersides(TerrainPiece& piece, double hair);
