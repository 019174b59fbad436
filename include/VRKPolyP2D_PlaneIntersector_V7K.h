#pragma once

#include <span>

#include "VRKPolyP2D_PlaneIntersector.h"

// The intersector for a surface that is still being found: sections keep to a list of triangles, and normals
// leave out what stands at an angle to these, such as a face beyond a sharp edge.
//
//   VRKPolyP2D_PlaneIntersector_V7K intersector(&mesh);
//   SectionOnVertex section;
//   if (intersector.RunOnVertex(vertex, section, triangles) == 0 && section._Radius > 0) …
class VRK_EXPORT VRKPolyP2D_PlaneIntersector_V7K : public VRKPolyP2D_PlaneIntersector {
 public:
  explicit VRKPolyP2D_PlaneIntersector_V7K(const VRKIPolyMesh* iMesh);

  // An empty list stands for all triangles; numbers of no triangle are passed over.
  HRESULT Run(const VRKMathPlane& iPlane, std::span<const int> iTriangles, int iVertex);
  HRESULT RunOnVertex(int iVertex, SectionOnVertex& oSection, std::span<const int> iTriangles);
  void SetDynamicTolerance(double iRadius);  // a twentieth of the expected radius, also below 0.2

 private:
  void List(std::span<const int> triangles);

  std::vector<char> _IsListed;  // by triangle
};
