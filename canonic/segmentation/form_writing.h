#pragma once

#include "segments/segmentation_run.h"

// The form of a patch as seeding left it. A torus whose ring is smaller than Exact is a sphere, one whose
// ring is smaller than its tube stays untyped.
VRKPolyGeometricForm GetFormOfPatch(const VRKPolyGeometric2DPatch& patch, double exact);

// The form as the merge stages left it. Nearly equal circles make a cylinder of a cone, a ring below a
// hundredth of the tube a sphere of a torus; what has no form is a free surface.
VRKPolyGeometricForm GetRefinedFormOfPatch(const VRKPolyGeometric2DPatch& patch);
