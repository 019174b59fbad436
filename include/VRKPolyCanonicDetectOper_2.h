#pragma once

#include <vector>

#include "../host/math/plane.h"
#include "../host/mesh/mesh.h"

// What the limit of SetCriterionForPlane counts, and by what planes are compared.
enum class VRKPolyCriterionForDetectPrimitives { NumberOfPlanes, Area };

// Finds the largest flat region of a triangle mesh and, if asked, the next ones. A region grows by its
// normals first, then over every triangle within the tolerance of its plane, so noise does not break it up.
//
//   VRKPolyCanonicDetectOper_2 detection(*mesh);
//   if (detection.Run() >= 0) detection.GetLargestPlane(plane, triangles);
//
// "Largest" means most triangles, or largest area when the limit is an area. The search starts from each way
// that the triangles of a small box of vertices face, and from every triangle larger than a thousandth of the
// mesh. It tells two planes apart where they part by more than the tolerance; strips of wide rounds are
// planes within it too.
class VRK_EXPORT VRKPolyCanonicDetectOper_2 {
 public:
  explicit VRKPolyCanonicDetectOper_2(const VRKIPolyMesh& mesh) : m_Mesh(mesh) {}  // borrowed

  void SetToleranceOnVertices(double tolerance) { m_Tolerance = tolerance; }  // distance from the plane; 0.1
  void SetToleranceOnTriangles(double) {}  // that on vertices decides alone
  void SetPlaneSurfDetection(bool) {}      // planes are all it looks for
  // How many planes are wanted (1), or from which area on.
  void SetCriterionForPlane(double value, VRKPolyCriterionForDetectPrimitives criterion) {
    m_Criterion = criterion;
    m_Limit = value;
  }

  HRESULT Run();  // E_FAIL without a plane when no box of vertices is flat

  // The largest first. Outputs stay for a plane that does not exist.
  int GetNbPlanesResult() const { return static_cast<int>(m_Planes.size()); }
  void GetPlane(int i, VRKMathPlane& plane, VRKRawCollint& triangles) const;
  void GetLargestPlane(VRKMathPlane& plane, VRKRawCollint& triangles) const { GetPlane(1, plane, triangles); }

 private:
  struct Region {
    VRKMathPlane plane;  // its normal points to the side of the triangles' normals
    VRKRawCollint triangles;
    double area = 0;
  };
  class Search;

  const VRKIPolyMesh& m_Mesh;
  double m_Tolerance = 0.1;
  VRKPolyCriterionForDetectPrimitives m_Criterion = VRKPolyCriterionForDetectPrimitives::NumberOfPlanes;
  double m_Limit = 1;
  std::vector<Region> m_Planes;
};
