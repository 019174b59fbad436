#pragma once

#include "patch_growing/expansion_run.h"

// The torus that holds the run's seed, as a blend with sections at the seed's corners. On irregular meshes
// sections show a ring badly, while its corners lie exactly on it. None on noisy parts, and where the torus
// may be chance or goes on round its tube as a pipe does.
std::optional<FilletRegion> FindRingOfSeed(ExpansionRun& run);
