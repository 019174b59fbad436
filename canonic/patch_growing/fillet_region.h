#pragma once

#include "patch_growing/expansion_run.h"

double GetLargestTurn(const FilletRegion& region);  // of a section, radians; a whole turn for a pipe
// How far the surface runs round the ball, across the blend at the seed and over the whole mesh, radians:
// however fine the mesh and small the region, a blend turns by less than half a circle and a pipe, a ball or
// a ring by more.
double GetTurnAcross(const ExpansionRun& run, const FilletRegion& blend);

// The blend on a part that holds the run's seed; none when there is none of enough triangles.
std::optional<FilletRegion> FindFilletRegion(ExpansionRun& run);
