#pragma once

#include <span>

#include "mesh/mesh.h"

// Triangles cut out of a mesh, on which sections are looked for.
struct WorkingPatch {
  WorkingPatch(const VRKIPolyMesh* mesh, std::span<const int> triangles);

  VRKPolyPtr<VRKIPolyMesh> extracted;  // the triangles in the order of their list
  // The same, or with 8 to 24 triangles their refinement: each becomes four or more, see
  // VRKPolyP2D_UtilKTW::LOD_PolyMesh.
  VRKPolyPtr<VRKIPolyMesh> mesh;
  int error = 0;  // 1000002 no mesh, 9001000 fewer than 25 triangles or hardly any area
  bool IsRefined() const { return !(mesh == extracted); }
};
