#pragma once

#include "growth/expansion_run.h"

inline constexpr int kFewestOnForm = 10;  // triangles; fewer lie on some form by chance

// The largest set of triangles near the seed whose corners all lie on one form of the requested type, up to
// rounding, and that form. None on a noisy mesh. Finds also what other first regions miss: narrow faces that
// go on smoothly into others.
std::optional<FormRegion> FindExactStart(ExpansionRun& run);
// All that is connected with it and lies on that form, where these are so many triangles.
std::optional<FormRegion> FindExactFace(ExpansionRun& run, int fewest = kFewestOnForm);
