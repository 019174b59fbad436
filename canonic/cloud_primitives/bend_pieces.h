#pragma once

#include "cloud_primitives/region_fits.h"

// Whether the region, which lies on the cylinder, is a short piece of a bend: it lies clearly nearer to a
// pipe round an arc.
bool IsPieceOfBend(const CloudDetection& run, std::span<const int> region, const CylinderValues& cylinder);

// Beyond the start of a bend only strips of both sides still lie on the cylinder. Cuts off the ends of a
// region where much less of the circumference is there than along most of it, and gives the points that it
// has lost.
std::vector<int> CutTails(const CloudDetection& run, std::vector<int>& region,
                          const CylinderValues& cylinder);
