#pragma once

#include "patches/geometric_form.h"
#include "segments/segment_manager.h"

// An empty patch of a recognised form, with its parameters. Spheres become tori whose ring is 0 and that have
// no axis: so they are kept after seeding. The sections of a fillet have no points; any form without a patch
// of its own gives a free surface.
VRKPolyGeometric2DPatch& AddPatchOfForm(VRKPolySegmentManager& segments, const VRKPolyGeometricForm& form);
