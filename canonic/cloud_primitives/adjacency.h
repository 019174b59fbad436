#pragma once

#include "cloud_primitives/cloud_detection.h"

// Which primitives of the version-2 pipeline touch each other.

// All within the diagonal of its box from its centre lies around a primitive, which has points.
SphereValues GetSurroundings(const CloudDetection& run, const AbstractPrimitive& primitive);
// Owners of the points around a primitive, in the order in which the tree gives them.
std::vector<AbstractPrimitive*> FindPrimitivesAround(const CloudDetection& run,
                                                     const AbstractPrimitive& primitive);
// The same, but nothing in pipelines before version 2, which look at the graph alone.
bool SearchesByDistance(const CloudDetection& run);
std::vector<AbstractPrimitive*> compute_the_nearest_neighbors_by_distance(const CloudDetection& run,
                                                                          const AbstractPrimitive& primitive);
// The neighbours of a tube, and tubes that lie within it or along it about the same axis: a shadow or noisy
// points may part the pieces of one pipe.
std::vector<AbstractPrimitive*> FindPiecesAround(const CloudDetection& run, const TubePrimitive& tube);

// Renew the neighbour sets. Of the first planes: from the graph, or by distance where the graph gives none.
void update_planar_topology(CloudDetection& run);
// Of the primitives whose points have changed: from the graph alone. Sorts the list by decreasing size
// before.
void update_topology(CloudDetection& run);
// Of all primitives, whatever has changed: from the graph alone. While tubes are searched for, planes have
// neighbours at a distance, too, which callers must not be told.
void KeepTouchingNeighbors(CloudDetection& run);
// Renews the set of one primitive as update_planar_topology does.
void UpdateNeighbors(const CloudDetection& run, AbstractPrimitive& primitive);
