#pragma once

#include "patch_growing/finder_with_init.h"

// Grows a cylinder from a strip of four flat quadrangles that turn evenly round one direction, over triangles
// along the axis and near the radius.
class VRKPolyCylinderFinderWithInit final : public VRKPolyFinderWithInit {
 public:
  using VRKPolyFinderWithInit::VRKPolyFinderWithInit;

  HRESULT FindPatch(int seed, int& patch);
  // Of the last patch; the centre lies in the middle of its length.
  HRESULT GetCylinder(VRKMathPoint& centre, VRKMathVector& axis, double& radius) const;

 private:
  HRESULT InitPatch(int seed, VRKRawCollint& facets) override;
  HRESULT ComputeCharacteristics(const VRKRawCollint& facets) override;
  // The tolerance is the largest angle with the axis, in degrees.
  bool IsFacetMatching(int facet, double tolerance) const override;

  VRKMathPoint m_Centre;
  VRKMathVector m_Axis;
  double m_Radius = 0;
};

// The quadric nearest to the vertices whose gradient at each of them is the given normal. Its coefficients
// belong to x², 2xy, 2xz, 2x, y², 2yz, 2y, z², 2z and 1. 0, or 1 when the vertices fix none.
int FitQuadricToVertexNormals(const VRKPolyCanonicOperData& data, const VRKRawCollint& vertices,
                              std::span<const VRKMathVector> normals, std::array<double, 10>& coefficients);
