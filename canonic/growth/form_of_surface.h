#pragma once

#include "growth/expansion_run.h"
#include "kernels/form_fits.h"

// The form of the requested type on which triangles lie, from how their normals run.
std::optional<CanonicForm> FitFormOfSurface(ExpansionRun& run, const VRKRawCollint& triangles,
                                            int iterationLimit = kIterationLimit);
VRKRawCollint GetSample(const VRKRawCollint& triangles, int count);  // about so many, evenly chosen
