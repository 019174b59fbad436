#pragma once

#include "growth_of_rounds/fillet_region.h"

// The blend that a growth by sections has shown, on exact and noisy parts: growth leaves out triangles here
// and there, where a corner has no section of its own, and takes some beside the rim and of other rounds.
// What is reached from the seed without an edge between, a chamfer's at the end of the blend.
VRKRawCollint TidyBlend(ExpansionRun& run, const FilletRegion& grown, int seed);

// The blend with all that runs on smoothly from it and is no flatter than twice its radius. Sections of a
// cone show a blend of their own radius, which is but a band on it.
VRKRawCollint FindRoundSurface(ExpansionRun& run, const FilletRegion& blend);
