#pragma once

#include "growth_of_rounds/fillet_region.h"

// Whether the surface at the seed is that of a blend: however fine the mesh and small the region, it runs
// round the ball by less than half a circle, and a pipe, a ball or a ring by more. On exact parts the seed's
// triangle must lie on the sections at its corners, and the surface may not turn on beyond the ball: cones
// and the flat faces between blends have sections that look like circles, too.
bool IsBlendAtSeed(const ExpansionRun& run, const FilletRegion& blend);

// Whether most of its sections are circles, as on exact parts.
bool HasExactSections(const FilletRegion& blend);

// A blend runs on into the faces beside it; only its ends may be cut off.
bool RunsOnSmoothly(const ExpansionRun& run, const VRKRawCollint& blend);
