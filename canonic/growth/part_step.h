#pragma once

#include "growth/expansion_run.h"

// On an exact part a patch takes every triangle that it reaches and that fits its form.

// Largest distances from the form: of the corners of triangles, and of their middles.
struct PartTolerances {
  double corners = 0, middles = 0;
};

// In passes, until one finds nothing. The tolerances rise to those of the triangles taken, up to the bounds.
OrderedNumbers ExpandInPasses(ExpansionRun& run, const FormRegion& region, PartTolerances tolerances,
                              const PartTolerances& bounds);
// Once, over triangles of about the mean size. Those of large flat faces beside the patch leave it at the
// end.
OrderedNumbers ExpandByDistance(ExpansionRun& run, const FormRegion& region,
                                const PartTolerances& tolerances);
