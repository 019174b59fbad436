#pragma once

#include <span>

#include "VRKPolyNeighborsGraph.h"
#include "math/vector.h"

// Turn the normals of neighbouring points to the same side. The graph must be symmetric; the first point of
// each of its connected parts keeps its normal.
void ReorientNormalsConsistentlyWithMST(const VRKPolyNeighborsGraph& graph, std::span<VRKMathVector> normals);
void ReorientNormalsConsistentlyWithBFS(const VRKPolyNeighborsGraph& graph, std::span<VRKMathVector> normals);
