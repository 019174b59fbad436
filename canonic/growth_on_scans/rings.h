#pragma once

#include "growth/expansion_run.h"

// Triangles by rings round a seed, alike in size.
struct Rings {
  VRKRawCollint triangles;
  bool touchesDeactivated = false;  // then they end there
  int count = 0;                    // of the last ring, plus 1
};
Rings GetRingsAroundTriangle(ExpansionRun& run, int seed, int nbRings);
// The rings round a triangle up to the first one that holds a triangle of the border, or all there are.
int EstimateNRings(const VRKIPolyMesh& mesh, int start, const OrderedNumbers& border);

// What lies beside a region, first what is most like its mean triangle in size; and whether a growth may
// begin there: at a triangle like the region's mean one and like its neighbour in the region.
VRKRawCollint GetFront(ExpansionRun& run, const OrderedNumbers& region);
enum class Beside { GoesOn, HasOtherSize, TurnsAway };
Beside Judge(ExpansionRun& run, const OrderedNumbers& region, int triangle, double meanSize);
double GetMeanSize(ExpansionRun& run, const VRKRawCollint& triangles);

// All that turns little from the triangles taken in the first three rings.
VRKRawCollint InitConeRegion(ExpansionRun& run, int seed);
