#pragma once

#include "patch_growing/expansion_run.h"

// The largest set of triangles near the seed whose corners all lie on one form of the requested type, up to
// rounding; the run then holds both. False when there is none, as on every noisy mesh. Finds also what other
// first regions miss: narrow faces that go on smoothly into others.
bool FindExactStart(ExpansionRun& run);
