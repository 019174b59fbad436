#pragma once

#include "growth/expansion_run.h"

// Facets that were cut have corners inside their form, so that one fitted to a patch with many of them lies
// inside, too, and another form may seem to suit better. This gives the patch the form of the facets that are
// whole: most of them, or few, as beside a tee. Nothing when these show none, or when it has that already.
enum class WholeFacets { Most, Few };
std::optional<FormRegion> SettleOnWholeFacets(ExpansionRun& run, const FormRegion& patch, WholeFacets whole);
// The patch of a part with those facets of its form that were cut after faceting, whose corners need not lie
// on the form.
FormRegion TakeCutFacets(ExpansionRun& run, const FormRegion& region);
// Where the seed itself was cut: the nearest triangle of the same face that was not. Else 0.
int FindWholeFacet(ExpansionRun& run);
