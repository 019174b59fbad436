#pragma once

#include "growth/expansion_run.h"

// The first region of a cone on a scan; imposed radii say how far it reaches.
std::optional<FormRegion> InitConeWithConstraints(ExpansionRun& run);
