#pragma once

#include "fillet_sections/growth_run.h"

// The triangles of the next wave: neighbours of those accepted in the last one that may go on the fillet, and
// those that wait. When there are none, those that were given up are tried once more.
std::vector<int> FindNextFront(GrowthRun& run);
