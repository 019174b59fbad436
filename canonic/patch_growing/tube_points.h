#pragma once

#include "mesh_tools/triangle_tree.h"
#include "patch_growing/expansion_run.h"

// Points along a tube, which lead the sections of its recognition.

// The point of the triangles' surface nearest to the mean of their vertices, and its triangle.
VRKPolyTriangleTree::Closest ProjectCentroidOnTriangles(const VRKIPolyMesh& mesh,
                                                        const VRKRawCollint& triangles);

// Points along a tube, smoothed and in their order. With fewer than wanted they are resampled at even steps.
std::vector<VRKMathPoint> SortTubePoints(std::vector<VRKMathPoint> points, int nbWanted = 0);
