#pragma once

#include "growth/expansion_run.h"

// A growth leaves out single triangles and spots of dirt, which the patch then surrounds. Such a hole is
// small when its border is at most half as long as the longest border and its triangles have at most a
// quarter of the patch's area. Fills those of all small holes together.
OrderedNumbers FillSmallHoles(const ExpansionRun& run, const OrderedNumbers& triangles);
