#pragma once

#include "patch_growing/fillet_region.h"

// The blend that holds the seed, followed from section to section: for meshes made from scans, whose single
// triangles say little. None when the points round the seed show no fillet.
std::optional<FilletRegion> PropagateFillet(ExpansionRun& run);
