#pragma once

#include <vector>

#include "../host/math/tolerance.h"
#include "VRKPolyMeshKRingOpe.h"
#include "VRKPolyVertexNormalAttributeOpe.h"

// Smooths a mesh in place and keeps its sharp edges: a vertex moves along its normal by a mean of its height
// above its neighbours, in which far ones and those across a sharp edge (a large height) count little
// (Fleishman, Drori and Cohen-Or 2003). Each iteration also draws curved surfaces in: one of radius r by about
// l² / 2r, l being the edge length. So one or two suit round parts, and edges much shorter than the radii.
//
//   VRKPolyMeshBilateralFiltering filter(mesh, tolerance, 0.1, 1.0);   // noise about 0.1, edge length 1
//   filter.Run(3);                                                     // more iterations round the edges
class VRK_EXPORT VRKPolyMeshBilateralFiltering {
 public:
  // Direction in which a vertex moves; with any other value it stays.
  enum VecPolicy : int { VERTEX_NORMAL = 0, FITTED_PLANE = 1 };

  VRKPolyMeshBilateralFiltering(VRKIPolyMesh& mesh, const VRKTolerance& tolerance, double heightSigma,
                                double distanceSigma);

  void SetRingSize(int ringSize) { _RingSize = ringSize; }      // of the plane fit; 1 at first
  void SetVecPolicy(VecPolicy policy) { _VecPolicy = policy; }  // FITTED_PLANE at first
  HRESULT Run(int nbIterations);

 private:
  VRKMathVector GetDirection(int vertex, const VRKPolyVertexNormalAttributeOpe& normals) const;
  VRKMathVector PlaneFromPoint(int vertex, const VRKPolyVertexNormalAttributeOpe& normals) const;
  VRKMathPoint GetSmoothedPosition(int vertex, const VRKMathVector& direction) const;

  VRKIPolyMesh* _Mesh;
  VRKTolerance _Tolerance;
  double _HeightSigma, _DistanceSigma;
  int _RingSize = 1;
  VecPolicy _VecPolicy = FITTED_PLANE;
  VRKPolyMeshKRingOpe _RingOpe;
};
