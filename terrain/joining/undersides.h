#pragma once

#include "joining/piece.h"

// Takes undersides for no ground or roof: the floors of houses, also of those that the end of a sheet has cut
// open, whose roof is in another piece, or that share their feet with the ground, and what lies under a deck.
// The triangles of a body may run either way round. What has nothing above it stays, and so does what lies
// with the ground around it under another piece. Knows bodies and narrow triangles.
void RemoveUndersides(std::vector<TerrainPiece>& pieces, double hair);
