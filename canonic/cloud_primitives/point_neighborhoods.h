#pragma once

#include <span>
#include <vector>

#include "VRKPolyNeighborsGraph.h"
#include "math/vector.h"

// Neighbourhoods and normals of a cloud, for all its operators. A point with a coordinate that is not finite
// has no neighbours, stands in no row and gets a zero normal.

// Direction in which the neighbours of each point spread least: a unit vector of either sign. Zero when they
// all lie at one place.
std::vector<VRKMathVector> ComputePrincipalNormals(std::span<const VRKMathPoint> points,
                                                   const VRKPolyNeighborsGraph& graph);

// Mean distance of each point to the points of its row, itself counted when it stands there; 0 for an empty
// row.
std::vector<double> ComputeMeanDistances(std::span<const VRKMathPoint> points,
                                         const VRKPolyNeighborsGraph& graph);
