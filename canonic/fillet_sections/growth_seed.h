#pragma once

#include "fillet_sections/growth_run.h"

// Settles where a growth starts and which radius it follows: on a straight round with all of that, else with
// the triangle round the seed whose sections agree best. False when the growth ends here: without a section,
// or when an extreme radius stands out from a few that agree.
bool SettleSeed(GrowthRun& run, int seed);
