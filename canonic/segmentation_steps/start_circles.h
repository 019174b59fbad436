#pragma once

#include "recognition/initial_circle.h"
#include "segments/segmentation_run.h"

// Circles on a patch, from which the fits of its form start.

// The known ones, and those through three corners in a row of its border; no more of a loop once there are
// eleven in all.
std::vector<InitialCircle> ComputeInitForNewton(SegmentationRun& run, int patch,
                                                std::vector<InitialCircle> known = {});

// Those through three vertices in a row near the middle of the patch, or else along its border, with
// different radii. Before the late stages they must suit the sphere that approximates the patch.
std::vector<InitialCircle> FoundInitForDetectTorus(SegmentationRun& run, int patch, double sphereRadius);
