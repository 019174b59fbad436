#pragma once

#include "fillet_sections/growth_run.h"

// The section at a corner of a triangle, cut through what is found so far and the triangles round the corner.
// Its radius is −1 where there is none as wide as those at the seed, or, unless doubtful ones are taken, only
// one of so few points that it shows no radius. Rejects triangles beyond a sharp edge.
SectionOnVertex FindSection(GrowthRun& run, int triangle, int vertex, bool takesDoubtful = false);

// Give the vertex a section of another corner of the triangle; false where none suits.
bool TakeSectionBeside(GrowthRun& run, int triangle, int vertex);
bool Borrow(GrowthRun& run, int triangle, int vertex);
