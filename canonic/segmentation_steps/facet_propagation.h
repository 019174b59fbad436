#pragma once

#include "segments/segmentation_run.h"

// Cuts a new patch out of the seed's: the triangles around the seed whose normals turn by less than the angle
// from one taken triangle to the next, so that the region may bend. Gives its number, 0 when no patch holds
// the seed.
enum class PropagationMode { Planar = 1, FreeSurface = 2 };  // what the new patch is
// Planar patches take triangles of plane patches only; free surfaces, if so asked, only those of other free
// surfaces. The seed itself is always taken.
int PropagateFacet(SegmentationRun& run, PropagationMode mode, int seed, double degrees,
                   bool onlyFreeSurfaces);
