#pragma once

#include <vector>

#include "segments/segmentation_run.h"

// Free surfaces remember the cylinders and cones that were given up into them.

// What a free surface remembers; of a cylinder or cone itself, as it would be remembered. Else none.
std::vector<VRKPolyFreeSurfPatch::SubZone> GetSubZones(const VRKPolyGeometric2DPatch& patch);
// A free surface takes the patch's place and remembers its form.
void GiveUpForm(SegmentationRun& run, int id);
// A free surface absorbs another patch, together with its form or what it remembers.
void AbsorbIntoFreeSurf(SegmentationRun& run, VRKPolyFreeSurfPatch& surface, int id);
