#pragma once

#include "patch_growing/expansion_run.h"

// Brings the sections of a blend into their order along it, and tells whether it comes back to its beginning.
// Those that were cut one after the other along it have no points, and are left as they are.
void OrderSections(ExpansionRun& run, FilletRegion& blend);
