#pragma once

#include "segments/segmentation_run.h"

// For meshes of several bodies. The largest one would say what is small on all of them: so each closed body
// gets a whole run of its own, as if it were alone, and equal ones share one. Open pieces, which may be the
// faces of one part, stay together. Writes the forms, too, and takes the place of seeding and of the merge
// stages.
//
// False, and nothing done, on all other meshes, and on noisy ones: small bodies alone do not tell their
// noise. Needs run.runWithMerges.
bool SegmentBodies(SegmentationRun& run);
