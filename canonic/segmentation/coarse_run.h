#pragma once

#include "segments/segmentation_run.h"

// For meshes whose triangles are hardly larger than their noise. There each triangle faces somewhere else,
// and seeding would leave hundreds of thousands of patches. A whole run on a coarser mesh, where most of the
// noise has cancelled out, finds the faces, and the triangles go to them. Takes the place of seeding and of
// the merge stages.
//
// False, and nothing done, on all other meshes. Needs run.runWithMerges.
bool SegmentOnCoarseMesh(SegmentationRun& run);
