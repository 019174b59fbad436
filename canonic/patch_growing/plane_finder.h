#pragma once

#include "patch_growing/finder_with_init.h"

// Grows a plane over the triangles whose normals agree with its own to the Align tolerance.
class VRKPolyPlaneFinderWithInit final : public VRKPolyFinderWithInit {
 public:
  using VRKPolyFinderWithInit::VRKPolyFinderWithInit;

  HRESULT FindPatch(int seed, int& patch);
  HRESULT GetPlane(VRKMathPoint& centre, VRKMathVector& normal) const;  // of the last patch

 private:
  HRESULT InitPatch(int seed, VRKRawCollint& facets) override;
  HRESULT ComputeCharacteristics(const VRKRawCollint& facets) override;
  bool IsFacetMatching(int facet, double tolerance) const override;

  VRKMathPoint m_Centre;
  VRKMathVector m_Normal;
};
