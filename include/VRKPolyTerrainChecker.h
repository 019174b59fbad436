#pragma once

#include <vector>

#include "../host/mesh/mesh.h"

// Lists the triangles of a terrain that face downwards. A vertical triangle does not.
//
//   std::vector<int> overhangs;
//   VRKPolyTerrainChecker(terrain).GetOverhangingTriangles(overhangs);
class VRK_EXPORT VRKPolyTerrainChecker {
 public:
  explicit VRKPolyTerrainChecker(const VRKIPolyMesh& mesh) : m_Mesh(&mesh) {}

  void IgnoreBoundaryTriangles() { m_IgnoreBoundaryTriangles = true; }  // those with a corner on the border
  HRESULT GetOverhangingTriangles(std::vector<int>& triangles) const;   // appended, by increasing number

 private:
  const VRKIPolyMesh* m_Mesh;
  bool m_IgnoreBoundaryTriangles = false;
};
