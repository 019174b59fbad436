#pragma once

#include "growth/expansion_run.h"

// On an exact part: corrects a first region until it shows the requested form. May grow others round the seed
// when it does not.
std::optional<FormRegion> RecognizeOnPart(ExpansionRun& run, const VRKRawCollint& start, bool triesOthers);
