#pragma once

#include "patch_growing/expansion_run.h"

// Leaves out what does not lie between the radii imposed on a cone; all when the seed does not.
FormRegion KeepBand(const ExpansionRun& run, const FormRegion& region, double tolerance);
// By how much values imposed on a part's form may move it off the corners: a share of its radius, as lengths
// may have any unit.
double GetImposedTolerance(const CanonicForm& form);
// Does nothing without an imposed point. No triangle is left where the form does not suit it.
void MoveToImposedPoint(const VRKIPolyMesh& mesh, const ExpansionSettings& settings, Expansion& patch);
