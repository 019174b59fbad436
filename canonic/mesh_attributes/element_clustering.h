#pragma once

#include <vector>

#include "mesh_attributes/smoothed_normals.h"

// Triangle patches of a mesh without gaps in its numbering, made by k-means from one feature vector per
// element. `seeds` names the elements, from 0, at which the clusters start. A cluster that ends empty gives
// no patch.

// By smoothed triangle normals. Two clusters whose mean normals differ by less than `mergeAngle` degrees, or
// by nearly half a turn, become one patch.
std::vector<VRKRawCollint> ClusterByNormals(const VRKIPolyMesh& mesh, const SmoothedNormals& normals,
                                            const std::vector<int>& seeds, double mergeAngle);
// By vertex positions, and by vertex curvature times the mesh's size: the triangles around the vertices of a
// cluster.
std::vector<VRKRawCollint> ClusterByPositions(const VRKIPolyMesh& mesh, const std::vector<int>& seeds);
std::vector<VRKRawCollint> ClusterByCurvature(const VRKIPolyMesh& mesh, const std::vector<int>& seeds);
