#pragma once

#include "segments/segmentation_run.h"

// Counts the patches by form, appends them to the report and prints them. Without a layer all kinds count 0.
void PrintResults(SegmentationRun& run, double seedingSeconds);
