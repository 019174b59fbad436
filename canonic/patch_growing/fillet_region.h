#pragma once

#include <functional>

#include "patch_growing/expansion_run.h"

double GetLargestTurn(const FilletRegion& region);  // of a section, radians; a whole turn for a pipe
// The blend on a part that holds the run's seed; none when there is none of enough triangles that is an
// answer.
std::optional<FilletRegion> FindFilletRegion(ExpansionRun& run,
                                             const std::function<bool(const FilletRegion&)>& isAnswer);
