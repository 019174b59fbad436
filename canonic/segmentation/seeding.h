#pragma once

#include "segments/segmentation_run.h"

// Divides the surface into a first set of patches: seed planes, then what the switched-on families make of
// them. New patches start from the given triangles.
void SeedSegmentation(SegmentationRun& run, const VRKIPolySurfaceFacetIterator& facets);
