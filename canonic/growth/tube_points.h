#pragma once

#include "growth/expansion_run.h"
#include "mesh_tools/triangle_tree.h"

// Points along the tube of a torus, near which its sections are cut, and its radius; 0 = not known.
struct TubePoints {
  std::vector<VRKMathPoint> points;
  double radius = 0;
};

// The point of the triangles' surface nearest to the mean of their vertices, and its triangle.
VRKPolyTriangleTree::Closest ProjectCentroidOnTriangles(const VRKIPolyMesh& mesh,
                                                        const VRKRawCollint& triangles);

// Points along a tube, smoothed and in their order. With fewer than wanted they are resampled at even steps.
std::vector<VRKMathPoint> SortTubePoints(std::vector<VRKMathPoint> points, int nbWanted = 0);
