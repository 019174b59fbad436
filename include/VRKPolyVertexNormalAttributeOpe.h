#pragma once

#include <vector>

#include "../host/math/tolerance.h"
#include "../host/mesh/mesh.h"

// One unit normal per vertex, in which small and well-shaped triangles weigh more than long thin ones: a
// triangle counts its normal times sin θ / (|e1| |e2|), θ being its angle at the vertex and e1, e2 the edges
// that leave it (Max 1999). A vertex of no sound triangle has the zero vector.
//
//   VRKPolyVertexNormalAttributeOpe normals(mesh, tolerance);
//   if (normals.Run() >= 0) use(normals.Get(vertex));
class VRK_EXPORT VRKPolyVertexNormalAttributeOpe {
 public:
  VRKPolyVertexNormalAttributeOpe(const VRKIPolyMesh& mesh, const VRKTolerance& tolerance);

  HRESULT Run();  // again after the mesh has changed
  // Both throw std::out_of_range for a vertex that the last Run did not see.
  VRKMathVector Get(int vertex) const;
  double ToDouble(int vertex) const;  // z of the normal

 private:
  std::vector<VRKMathVector> _Normals;  // of vertex v at v − 1
  const VRKIPolyMesh* _Mesh;
  VRKTolerance _Tolerance;
};
