#pragma once

#include <array>
#include <memory>

#include "../host/math/plane.h"
#include "../host/mesh/mesh.h"
#include "SectionOnVertex.h"

struct VertexSections;

// Cuts a mesh with a plane round a vertex, and finds the circle that describes the surface best there: on a
// fillet its section, with its radius. The mesh is that surface alone: on a whole part sections run on over
// the faces beside it, and no circle fits. VRKPolyP2D_UtilKTW cuts it out; VRKPolyP2D_PlaneIntersector_V7K
// takes a list of triangles instead.
//
//   VRKPolyP2D_PlaneIntersector intersector(fillet.get());
//   SectionOnVertex section;
//   if (intersector.RunOnVertex(vertex, section) == 0 && section._Radius > 0) …
//
// The mesh is borrowed; once it is edited it takes a new intersector. Answers are 0 or E_FAIL; GetError tells
// why: 1000002 no usable mesh, 9001000 a mesh of six triangles or vertices or fewer, 9001005 an unknown
// vertex or an edited mesh.
class VRK_EXPORT VRKPolyP2D_PlaneIntersector {
 public:
  explicit VRKPolyP2D_PlaneIntersector(const VRKIPolyMesh* iMesh);
  ~VRKPolyP2D_PlaneIntersector();
  VRKPolyP2D_PlaneIntersector(const VRKPolyP2D_PlaneIntersector&) = delete;
  VRKPolyP2D_PlaneIntersector& operator=(const VRKPolyP2D_PlaneIntersector&) = delete;

  // The part of the section that passes the triangles round the vertex; kept for the getters below.
  HRESULT Run(const VRKMathPlane& iPlane, int iVertex);
  // The best circle of all sections that hold the vertex's normal. Radius and error are −1 when there is
  // none: no failure. The getters then give that section.
  HRESULT RunOnVertex(int iVertex, SectionOnVertex& oSection);
  // Opening of the section's first contour round an axis, radians, 2π when it is closed; with its points in
  // order.
  HRESULT ComputeAngle(const VRKMathPoint& iCenter, const VRKMathVector& iAxis, double iRadius,
                       double& oAngle, std::vector<VRKMathPoint>& oPoints) const;

  void GetResultSegments(std::vector<std::array<VRKMathPoint, 2>>& oSegments) const;
  void GetResultPoints(std::vector<VRKMathPoint>& oPoints) const;  // each once
  // Contours list the points by number, from 1; −1 ends each. A closed one ends with its first point.
  HRESULT GetResultContours(std::vector<VRKMathPoint>& oPoints, VRKRawCollint& oContours);
  int GetError() const { return _Error; }
  // Largest distance of a section's points from its circle, at least 0.2. Ignored unless positive.
  void SetTolerance(double iTolerance);

 protected:
  VRKPolyP2D_PlaneIntersector(const VRKIPolyMesh* iMesh, bool iSmoothNormals);

  std::unique_ptr<VertexSections> _Sections;  // null without a usable mesh

 private:
  int _Error = 0;
};
