#pragma once

#include "patch_growing/expansion_run.h"

// Where many facets of a patch were cut, its form leans inwards so far that the patch lies nearer to others.
// The patch with the form of its whole facets; nothing when they have none, or when it has that already. They
// are most of them, or few, as beside a tee.
enum class WholeFacets { Most, Few };
std::optional<FormRegion> SettleOnWholeFacets(ExpansionRun& run, const FormRegion& patch, WholeFacets whole);
// The patch of a part with those facets of its form that were cut after faceting, whose corners need not lie
// on the form.
FormRegion TakeCutFacets(ExpansionRun& run, const FormRegion& region);
// Where the seed itself was cut: the nearest triangle of the same face that was not. Else 0.
int FindWholeFacet(ExpansionRun& run);
