#pragma once

#include "mesh/mesh.h"

// Moves a vertex up or down.
inline void SetHeight(VRKIPolyMesh& mesh, int vertex, double height) {
  const VRKMathPoint p = mesh.GetVertexPosition(vertex);
  mesh.SetVertexPosition(vertex, {p.x, p.y, height});
}
