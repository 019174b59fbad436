#pragma once

#include <vector>

#include "mesh/mesh.h"

// How far points may lie off that were written with few digits.
struct Rounding {
  double inPlan = 0, ofHeights = 0;
};

// Of the piece with the fewest digits. They count between the two lengths, and only while they are small
// beside the details of all pieces.
Rounding FindRounding(const std::vector<const VRKIPolyMesh*>& pieces, double smallest, double largest);
