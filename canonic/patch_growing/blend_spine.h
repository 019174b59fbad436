#pragma once

#include "patch_growing/expansion_run.h"

// Makes the sections of a part's blend its spine, in their order from end to end or once round: one for each
// quarter of the radius, and wider apart where none were cut. Tells whether it comes back to its beginning.
// Those that were cut one after the other have no points, and stay as they are if they reach along the blend.
void OrderSections(ExpansionRun& run, FilletRegion& blend);
