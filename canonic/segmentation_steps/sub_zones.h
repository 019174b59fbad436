#pragma once

#include <optional>

#include "segments/segmentation_run.h"

// Free surfaces remember the cylinders and cones that were given up into them.

// What a patch would be remembered as; none unless it is a cylinder or cone.
std::optional<VRKPolyFreeSurfPatch::SubZone> MakeSubZone(const VRKPolyGeometric2DPatch& patch);
// A free surface takes the patch's place and remembers its form.
void GiveUpForm(SegmentationRun& run, int id);
// A free surface absorbs another patch, together with its form or what it remembers.
void AbsorbIntoFreeSurf(SegmentationRun& run, VRKPolyFreeSurfPatch& surface, int id);
