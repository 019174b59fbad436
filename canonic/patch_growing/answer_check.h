#pragma once

#include "patch_growing/expansion_run.h"

// Whether a patch on a part is what was asked for: it holds the seed and bends like its form.
bool IsAnswer(ExpansionRun& run, const FormRegion& region);
// On an exact part every face lies exactly on its own form. A patch that does not is a strip across a face of
// another form, or a plane with what is tangent to it.
bool MayBeOfAnotherForm(ExpansionRun& run, const FormRegion& region);
// Of these whether it is mostly a plane, or lies on its form by chance;
bool IsFlatOrChance(ExpansionRun& run, const FormRegion& region);
// and whether it lies clearly nearer to another form, or is a strip across a face of it.
bool HasRival(ExpansionRun& run, const FormRegion& region);
