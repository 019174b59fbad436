#pragma once

#include "kernels/form_record.h"
#include "segments/mesh_lengths.h"
#include "segments/segment_manager.h"

// Patches as the records in which callers give and get their forms.

// An empty patch. The sections of a fillet have no points; any record without a patch of its own gives a free
// surface.
VRKPolyGeometric2DPatch& AddPatchOfRecord(VRKPolySegmentManager& segments,
                                          const VRKPolyGeometricForm& record);

// As seeding leaves it. A torus whose ring is below `exact` is a sphere, any other without a hole is
// left untyped.
VRKPolyGeometricForm GetFormOfPatch(const VRKPolyGeometric2DPatch& patch, double exact);
// After the merge stages, where every form is what it is in truth, and a cone whose radii agree to 0.01 is a
// cylinder. The round of a pin may be a torus without a hole.
VRKPolyGeometricForm GetRefinedFormOfPatch(const VRKPolyGeometric2DPatch& patch, const MeshLengths& lengths);
