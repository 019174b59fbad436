#pragma once

#include <span>

#include "VRKPolyNeighborsGraph.h"
#include "math/vector.h"

// Turns whole faces of a cloud so that the normals on both sides of each edge look to the same side of the
// surface. From point to point they can't tell: across a right angle their product is 0. Normals must agree
// inside faces already, and the graph must be symmetric; the first point of each of its connected parts keeps
// its normal.
void TurnFacesToOneSide(std::span<const VRKMathPoint> points, const VRKPolyNeighborsGraph& graph,
                        std::span<VRKMathVector> normals);
