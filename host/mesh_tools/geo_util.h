#pragma once

#include "../mesh/facet_geometry.h"
#include "../mesh/mesh.h"

// Normals and angles of a mesh, always from its present geometry.
class VRKPolyGeoUtil {
 public:
  explicit VRKPolyGeoUtil(const VRKIPolyMesh& mesh) : m_Mesh(&mesh) {}

  // Unit vector from the corner order; zero for a triangle so flat that its direction is rounding noise.
  VRKMathVector GetTriangleNormal(int t, double* area = nullptr) const {
    return VRKFacetNormal(m_Mesh->GetTrianglePositions(t), area);
  }
  // Mean of the triangle normals weighted by their angles at the vertex: a plain mean would lean to the side
  // where a quadrangle's diagonal ends.
  VRKMathVector GetVertexNormal(int v) const {
    VRKMathVector sum;
    for (const int t : m_Mesh->GetFacetNeighborsOfVertex(v)) {
      const std::array<VRKMathPoint, 3> p = m_Mesh->GetTrianglePositions(t);
      const VRKMathVector normal = VRKFacetNormal(p);
      if (normal != VRKMathVector{})
        sum += VRKFacetAngle(p, VRKFacetCorner(m_Mesh->GetTriangle(t), v)) * normal;
    }
    return sum.Normalized();
  }
  std::array<double, 3> GetAngles(int t) const {  // radians, in corner order
    const std::array<VRKMathPoint, 3> p = m_Mesh->GetTrianglePositions(t);
    return {VRKFacetAngle(p, 0), VRKFacetAngle(p, 1), VRKFacetAngle(p, 2)};
  }

 private:
  const VRKIPolyMesh* m_Mesh;
};
