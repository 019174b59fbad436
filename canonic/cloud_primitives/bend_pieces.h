#pragma once

#include "cloud_primitives/region_fits.h"

// In radii of the pipe. Catalogues have bends as wide as five pipes, which are 10, and fits err.
constexpr double kWidestBend = 12.5;

// Whether the points, all that lie near the cylinder between two places, are a short piece of a bend: they
// lie clearly nearer to a pipe round an arc. Those on the cylinder alone would hide that.
bool IsPieceOfBend(const CloudDetection& run, std::span<const int> points, const CylinderValues& cylinder);

// Beyond the start of a bend only strips of both sides still lie on the cylinder. Cuts off the ends of a
// region where much less of the circumference is there than along most of it, and gives the points that it
// has lost.
std::vector<int> CutTails(const CloudDetection& run, std::vector<int>& region,
                          const CylinderValues& cylinder);
