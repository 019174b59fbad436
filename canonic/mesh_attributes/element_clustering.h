#pragma once

#include <random>
#include <vector>

#include "mesh_attributes/smoothed_normals.h"

// Triangle patches of a mesh without gaps in its numbering, made by k-means from one feature vector per
// element. A cluster that ends empty gives no patch.

// Where clusters start: at the elements named, one for each, counted from 0, or else at some drawn at random.
struct ClusterStarts {
  int nbClusters;
  std::vector<int> elements;
  std::mt19937& random;
};

// By smoothed triangle normals. Two clusters whose mean normals differ by less than `mergeAngle` degrees, or
// by nearly half a turn, become one patch.
std::vector<VRKRawCollint> ClusterByNormals(const VRKIPolyMesh& mesh, const SmoothedNormals& normals,
                                            const ClusterStarts& starts, double mergeAngle);
// By the positions of vertices, and by their curvature times the mesh's size: the triangles around those of a
// cluster. Takes the vertices that triangles use; others would draw clusters to themselves.
std::vector<VRKRawCollint> ClusterByPositions(const VRKIPolyMesh& mesh, const std::vector<int>& vertices,
                                              const ClusterStarts& starts);
std::vector<VRKRawCollint> ClusterByCurvature(const VRKIPolyMesh& mesh, const std::vector<int>& vertices,
                                              const ClusterStarts& starts);
