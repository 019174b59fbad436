#pragma once

#include "mesh/curve.h"
#include "mesh/mesh.h"

// The tessellation that a canonic operator works on, a surface or a curve, read in one way. Centres and edge
// middles are flat means, or curved: interpolated from vertex normals or tangents, so that a coarse
// tessellation is measured closer to the face that it stands for. The surface or curve is borrowed.
class VRKPolyCanonicOperData {
 public:
  VRKPolyCanonicOperData(const VRKIPolySurface* surface, bool interpolate)
      : _Surface(surface), _Interpolate(interpolate) {}
  VRKPolyCanonicOperData(const VRKIPolyCurve* curve, bool interpolate)
      : _Curve(curve), _Interpolate(interpolate) {}

  const VRKIPolySurface* GetSurface() const { return _Surface; }  // null on a curve

  // E_FAIL when the tessellation has no such element or lacks what the question needs; outputs then stay.
  HRESULT GetVertexPosition(int vertex, VRKMathPoint& point) const;
  // A triangle without area takes the normal of the largest one around it.
  HRESULT GetFacetNormal(int facet, VRKMathVector& normal) const;
  HRESULT GetTriangleCenter(int facet, VRKMathPoint& center) const;
  HRESULT GetEdgeMiddle(int vertex1, int vertex2, VRKMathPoint& middle) const;

 private:
  VRKMathVector GetNormalOfNeighbourhood(int facet) const;

  const VRKIPolySurface* _Surface = nullptr;
  const VRKIPolyCurve* _Curve = nullptr;
  bool _Interpolate;
};
