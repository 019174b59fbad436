#pragma once

#include "growth/expansion_run.h"

// The whole growth on an exact part.
std::optional<FormRegion> ExpandOnPart(ExpansionRun& run);
