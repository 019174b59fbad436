#pragma once

#include "patch_growing/expansion_run.h"

// Makes the sections of a blend its spine: one for each quarter of the radius, in their order from end to
// end, and on a fine mesh wider apart where none were cut. Tells whether it comes back to its beginning.
// Those that were cut one after the other along it have no points, and are left as they are.
void OrderSections(ExpansionRun& run, FilletRegion& blend);
