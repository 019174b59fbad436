#pragma once

#include "patch_growing/expansion_run.h"

// The corner of a chamfered hexagon head that holds the seed, with the cone that all its corners show. By
// itself it has too few facets to show any form.
std::optional<FormRegion> FindChamferCorner(ExpansionRun& run);
