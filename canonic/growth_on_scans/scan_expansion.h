#pragma once

#include "growth/expansion_run.h"

// The whole growth on a mesh made from a scan.
std::optional<FormRegion> ExpandOnScan(ExpansionRun& run);
