#pragma once

#include "patches/segmentation_run.h"

// The form of a patch as seeding left it. A torus whose ring is smaller than Exact is a sphere, one whose
// ring is smaller than its tube stays untyped.
VRKPolyGeometricForm GetFormOfPatch(const VRKPolyGeometric2DPatch& patch, double exact);
