#pragma once

#include "segments/segmentation_run.h"

// Refines the patches of a seeded run in up to thirteen stages, as far as the options say.
void RunMergeStages(SegmentationRun& run);

// The same by hand: the tables of the run, then stages 1, 2, 3, … in this order.
inline constexpr int kNbMergeStages = 13;
void PrepareMergeStages(SegmentationRun& run);
void RunMergeStage(SegmentationRun& run, int number);
