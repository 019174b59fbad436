#pragma once

#include "patch_growing/fillet_region.h"

// The blend round the seed by recognising it piece by piece: for noisy meshes, whose single sections say
// little. None when the triangles round the seed show no fillet.
std::optional<FilletRegion> PropagateFillet(ExpansionRun& run);
