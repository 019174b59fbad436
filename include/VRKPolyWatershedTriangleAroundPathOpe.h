#pragma once

#include <memory>
#include <set>
#include <vector>

#include "VRKPolyDropPathOnTerrainOperator.h"

// Collects the nearly level ground round a path of water: the triangles that it touches, and from there on
// all that hang together over common edges, as far as they are flat enough.
//
//   auto around = VRKPolyWatershedTriangleAroundPathOpe::CreateInstance(tolerance, mesh, std::sin(0.02));
//   std::set<int> triangles;
//   around->Run(path, triangles);   // of a drop-path operator on the same mesh
class VRK_EXPORT VRKPolyWatershedTriangleAroundPathOpe {
 public:
  // The largest sine of the angle between a triangle and the level; 0 finds nothing. Keeps the mesh by
  // address.
  static std::unique_ptr<VRKPolyWatershedTriangleAroundPathOpe> CreateInstance(const VRKTolerance& tolerance,
                                                                               const VRKIPolyMesh& mesh,
                                                                               double maxSine);
  virtual ~VRKPolyWatershedTriangleAroundPathOpe() = default;

  // Adds to the set. Steep triangles on the path are left out and lead nowhere.
  virtual HRESULT Run(const std::vector<VRKPolyDropPathOnTerrainOperator::PathElem_t>& path,
                      std::set<int>& triangles) const = 0;
};
