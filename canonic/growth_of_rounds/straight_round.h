#pragma once

#include "growth/expansion_run.h"

// The cylinder of the straight round in long strips that a triangle of a part belongs to; none on others.
const std::optional<CylinderValues>& GetStraightRound(ExpansionRun& run, int triangle);
