#pragma once

#include "mesh/mesh.h"

// Curvature values at one vertex from the dihedral angles of its edges: the tensor Σ β |e| e eᵀ over the
// inner edges (Cohen-Steiner and Morvan 2003), not divided by an area, so that the values grow with the edge
// lengths.
class VRKPolyEdgeCurvatureTensorEstimator {
 public:
  explicit VRKPolyEdgeCurvatureTensorEstimator(const VRKIPolyMesh& mesh) : m_Mesh(mesh) {}

  void SetEpsilon(double epsilon) { m_Epsilon = epsilon; }  // below it both values count as 0; 0.001 at first
  // 0, or 1 when an edge at the vertex has more than two triangles; the outputs then stay.
  int ComputeCurvatures(int vertex, double& min, double& max, VRKMathVector& minDir,
                        VRKMathVector& maxDir) const;

 private:
  const VRKIPolyMesh& m_Mesh;
  double m_Epsilon = 0.001;
};
