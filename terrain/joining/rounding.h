#pragma once

#include <vector>

#include "mesh/mesh.h"

// How far points may lie off that were written with few digits.
struct Rounding {
  double inPlan = 0, ofHeights = 0;
};

// Of the piece with the fewest digits, where it lies between the two lengths.
Rounding FindRounding(const std::vector<const VRKIPolyMesh*>& pieces, double smallest, double largest);
