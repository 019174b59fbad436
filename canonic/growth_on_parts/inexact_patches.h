#pragma once

#include "growth_on_parts/attempts.h"

// Faces of a part without noise whose corners are off their form all the same: because a tool that reduces
// meshes has moved them, or because the modeller wrote their circles as splines.

// Where hardly any corners lie on the form of the patch that was found: a larger one with such errors, if
// there is any.
FormRegion PreferReducedPatch(ExpansionRun& run, const Attempts& attempts, const FormRegion& found);
// Where no patch was found.
std::optional<FormRegion> FindInexactPatch(ExpansionRun& run, const Attempts& attempts);
