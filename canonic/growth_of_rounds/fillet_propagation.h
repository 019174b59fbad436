#pragma once

#include "growth_of_rounds/fillet_region.h"

// The blend that holds the seed, followed from section to section: for meshes whose single triangles say
// little, made from scans or in a few strips. None when the points round the seed show no fillet.
std::optional<FilletRegion> PropagateFillet(ExpansionRun& run);
