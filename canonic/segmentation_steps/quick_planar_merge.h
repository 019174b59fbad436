#pragma once

#include "segments/segmentation_run.h"

// For runs that look for planes alone: the largest seed planes, in order, take in all triangles connected
// with their largest one whose normals agree to half a degree. Every triangle moves once at most. Needs
// InitAlloc.
void QuickMergesPlanarPatchs(SegmentationRun& run);
