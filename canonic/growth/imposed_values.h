#pragma once

#include "growth/expansion_run.h"

// Whether a point lies between the radii of a cone's two ends, given in any order, or off by the tolerance. A
// sphere from which a cone starts may be asked, too.
bool IsInBand(const CanonicForm& form, const VRKMathPoint& p, double radius1, double radius2,
              double tolerance);
// Leaves out what does not lie between the radii imposed on a cone; all when the seed does not.
FormRegion KeepBand(const ExpansionRun& run, const FormRegion& region, double tolerance);
// By how much the radii imposed on a cone of a part may be off the ends of their band on it.
double GetToleranceOfBand(const ExpansionRun& run, const FormRegion& cone);
// Whether a form with imposed values suits the face of a part where another one was found without them: the
// whole face lies near both and faces where the found one does. A shallow face alone lies near very different
// forms.
bool SuitsFace(const VRKIPolyMesh& mesh, const Expansion& found, const CanonicForm& imposed);
// Does nothing without an imposed point. No triangle is left where the form does not suit it.
void MoveToImposedPoint(const VRKIPolyMesh& mesh, const ExpansionSettings& settings, Expansion& patch);
