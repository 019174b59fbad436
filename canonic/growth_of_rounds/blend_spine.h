#pragma once

#include "growth_of_rounds/fillet_region.h"

// Makes the sections of a part's blend its spine, in their order from end to end or once round: at most one
// for each quarter of the radius of those that were cut at corners, and others half a radius apart where
// there are none, a whole one on noisy parts. Tells whether it comes back to its beginning. Sections that
// were cut one after the other stay as they are if they reach along the blend and no round of it is known.
void OrderSections(ExpansionRun& run, FilletRegion& blend);
