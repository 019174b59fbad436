#pragma once

#include "cloud_primitives/region_fits.h"

// Whether the region, which lies on the cylinder, is a short piece of a bend: it lies clearly nearer to a
// pipe round an arc.
bool IsPieceOfBend(const CloudDetection& run, std::span<const int> region, const CylinderValues& cylinder);
