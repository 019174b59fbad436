#pragma once

#include "growth_of_rounds/fillet_region.h"

// The torus that holds the run's seed, as a blend with sections at the seed's corners. On irregular meshes
// sections show a ring badly, and its turns look like noise, while its corners lie exactly on it. None where
// the torus may be chance, or goes on round its tube as a pipe does.
std::optional<FilletRegion> FindRingOfSeed(ExpansionRun& run);
