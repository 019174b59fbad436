#pragma once

#include <memory>

#include "mesh_tools/triangle_tree.h"

// The point of a mesh that lies nearest to another point. Numbers are 0 when there is none.
struct MeshProjection {
  int vertex = 0;  // the triangle's corner nearest to the position
  int triangle = 0;
  VRKMathPoint position;
};

// Makes the search tree at the first call, or when the mesh has changed, and keeps it in `ioTree` for the
// next ones.
MeshProjection ProjectPointOnPolyMesh(const VRKIPolyMesh& mesh, const VRKMathPoint& point,
                                      std::unique_ptr<VRKPolyTriangleTree>& ioTree);
