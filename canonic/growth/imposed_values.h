#pragma once

#include "growth/expansion_run.h"

// Leaves out what does not lie between the radii imposed on a cone; all when the seed does not.
FormRegion KeepBand(const ExpansionRun& run, const FormRegion& region, double tolerance);
// Whether a form with imposed values suits the face of a part where another one was found without them: the
// whole face lies near it and faces where the found one does. A shallow face alone lies near very different
// forms.
bool SuitsFace(const VRKIPolyMesh& mesh, const Expansion& found, const CanonicForm& imposed);
// Does nothing without an imposed point. No triangle is left where the form does not suit it.
void MoveToImposedPoint(const VRKIPolyMesh& mesh, const ExpansionSettings& settings, Expansion& patch);
