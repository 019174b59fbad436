#pragma once

#include "patch_growing/finder_with_init.h"

// Grows a plane over the triangles whose normals agree with its own to the Align tolerance. Small triangles
// of a file with rounded coordinates may lie askew: there the corners count.
class VRKPolyPlaneFinderWithInit final : public VRKPolyFinderWithInit {
 public:
  VRKPolyPlaneFinderWithInit(const VRKPolyCanonicTolerances& tolerances, VRKPolySegmentManager& segments);

  HRESULT FindPatch(int seed, int& patch);
  HRESULT GetPlane(VRKMathPoint& centre, VRKMathVector& normal) const;  // of the last patch

 private:
  HRESULT InitPatch(int seed, VRKRawCollint& facets) override;
  HRESULT ComputeCharacteristics(const VRKRawCollint& facets) override;
  bool IsFacetMatching(int facet, double tolerance) const override;

  double GetHeight(int facet) const;         // above its longest side
  double GetUncertainty(double size) const;  // of the normal of what is so large, in degrees
  void AddProduct(int facet, VRKMathVector& sum) const;

  const double m_CoordinateError;  // 0 on most meshes
  VRKMathPoint m_Centre;
  VRKMathVector m_Normal;
};
