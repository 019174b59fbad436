#pragma once

#include "mesh_tools/triangle_tree.h"
#include "patch_growing/expansion_run.h"

// Points along a tube, which lead the sections of its recognition.

// The point of the triangles' surface nearest to the mean of their vertices, and its triangle.
VRKPolyTriangleTree::Closest ProjectCentroidOnTriangles(const VRKIPolyMesh& mesh,
                                                        const VRKRawCollint& triangles);

// Brings them into their order along the tube, smooths them and hands them to the recogniser. With fewer
// points than wanted they are resampled at even steps.
void ImposeTubePoints(ExpansionRun& run, std::vector<VRKMathPoint> points, double radius, int nbWanted = 0);
