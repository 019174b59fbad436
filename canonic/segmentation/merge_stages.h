#pragma once

#include "patches/segmentation_run.h"

// Refines the patches of a seeded run in up to thirteen stages, as far as the options say. Fills the tables
// of the run first.
void RunMergeStages(SegmentationRun& run);
