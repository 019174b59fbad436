#pragma once

#include "segments/segmentation_run.h"

// For refined meshes, whose new corners lie off the curved faces by as much as the triangles before did. A
// whole run on the mesh without these finds the faces, and the triangles go to them: so faces do not depend
// on how finely they are cut. Takes the place of seeding and of the merge stages.
//
// False, and nothing done, on all other meshes. Needs run.runWithMerges.
bool SegmentOnPlainMesh(SegmentationRun& run);
