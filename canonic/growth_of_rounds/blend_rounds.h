#pragma once

#include "growth_of_rounds/fillet_region.h"

// Adds what the blend of a part lacks of the tori and straight rounds on which the ball rolls, and names
// them. Where large triangles meet small ones, normals and sections are poor, and growth by them leaves out
// whole rounds. On noisy corners only the round that holds the whole blend is looked for.
void CompleteBlend(ExpansionRun& run, FilletRegion& blend);
