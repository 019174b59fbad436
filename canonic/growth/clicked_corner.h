#pragma once

#include "growth/expansion_run.h"

// The corner of a chamfered hexagon head or a turned bar that holds the seed, with the cone or cylinder that
// all its corners show. By itself it has too few facets to show any form.
std::optional<FormRegion> FindClickedCorner(ExpansionRun& run);
