#pragma once

#include "growth/expansion_run.h"

// Whether a patch on a part is what was asked for: it holds the seed and bends like its form.
bool IsAnswer(ExpansionRun& run, const FormRegion& region);
// On an exact part every face lies exactly on its own form. A patch that does not is a strip across a face of
// another form, or a plane with what is tangent to it. True when one of the next two is.
bool MayBeOfAnotherForm(ExpansionRun& run, const FormRegion& region);
// The patch is mostly a plane, or so small that it lies on its form by chance.
bool IsFlatOrChance(ExpansionRun& run, const FormRegion& region);
// The patch lies clearly nearer to a form of another type, or is a strip across a face that has one.
bool HasRival(ExpansionRun& run, const FormRegion& region);
