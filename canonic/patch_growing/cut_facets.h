#pragma once

#include "patch_growing/expansion_run.h"

// The patch of a part with those facets of its form that were cut after faceting, whose corners need not lie
// on the form.
FormRegion TakeCutFacets(ExpansionRun& run, FormRegion region);
// Where the seed itself was cut: the nearest triangle of the same face that was not. Else 0.
int FindWholeFacet(ExpansionRun& run);
