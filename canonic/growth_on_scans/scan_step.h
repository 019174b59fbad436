#pragma once

#include "growth/expansion_run.h"

// On a scan a single triangle says little: the noise hides where a tangent face leaves the form. It cancels
// out in the mean over the triangles around. While a form is rough, their normals need only roughly follow
// it; a settled one is a good fit to a patch that is grown once more.
enum class FormState { Rough, Settled };

// Takes every triangle that is reached from the region and lies within the tolerance.
OrderedNumbers ExpandStep(ExpansionRun& run, const FormRegion& region, FormState state = FormState::Rough);
// The settled form runs through the triangles round the seed. The region holds the seed in any case, and may
// reach a neighbouring face from there.
bool FitsRoundSeed(ExpansionRun& run, const FormRegion& region);
// Strips of tangent neighbours, which the region takes within the tolerance, would pull a fit after them.
// Their normals tell them: this gives the other triangles.
VRKRawCollint FindTrianglesAlongForm(ExpansionRun& run, const FormRegion& region);
