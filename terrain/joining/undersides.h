#pragma once

#include "joining/piece.h"

// Takes undersides for no ground or roof: the floors of houses, also of those that the end of a sheet has cut
// open, and what hangs over. The triangles of a body may run either way round.
void RemoveUndersides(TerrainPiece& piece);
