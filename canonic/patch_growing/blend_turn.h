#pragma once

#include "patch_growing/expansion_run.h"

// How far the surface runs round the ball, across the blend at the seed and over the whole mesh, radians:
// however fine the mesh and small the region, a blend turns by less than half a circle and a pipe, a ball or
// a ring by more.
double GetTurnAcross(const ExpansionRun& run, const FilletRegion& blend);
