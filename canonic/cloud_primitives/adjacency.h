#pragma once

#include "cloud_primitives/cloud_detection.h"

// Which primitives of the version-2 pipeline touch each other.

// Owners of the points around a primitive, nearest leaves of the tree first: all within the diagonal of its
// box from its centre. Nothing in older pipelines.
std::vector<AbstractPrimitive*> compute_the_nearest_neighbors_by_distance(const CloudDetection& run,
                                                                          const AbstractPrimitive& primitive);

// Renew the neighbour sets from the graph: of the first planes, which fall back on the distance when the
// graph gives them none; of all primitives, which are sorted by decreasing size before.
void update_planar_topology(CloudDetection& run);
void update_topology(CloudDetection& run);
// Renews the set of one primitive as update_planar_topology does.
void UpdateNeighbors(const CloudDetection& run, AbstractPrimitive& primitive);
