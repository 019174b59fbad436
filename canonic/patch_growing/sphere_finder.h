#pragma once

#include "patch_growing/finder_with_init.h"

// Grows a sphere over triangles near it. Starts only where the surface is made of flat quadrangles with a
// diagonal, as circles of latitude and longitude divide it: at a triangle of which one neighbour lies in its
// plane and the two others turn away evenly.
class VRKPolySphereFinderWithInit final : public VRKPolyFinderWithInit {
 public:
  using VRKPolyFinderWithInit::VRKPolyFinderWithInit;

  HRESULT FindPatch(int seed, int& patch);
  HRESULT GetSphere(VRKMathPoint& centre, double& radius) const;  // of the last patch

 private:
  HRESULT InitPatch(int seed, VRKRawCollint& facets) override;
  HRESULT ComputeCharacteristics(const VRKRawCollint& facets) override;
  // The tolerance is a length for the corners and a share of the radius for the centre.
  bool IsFacetMatching(int facet, double tolerance) const override;
  bool CheckFacetFan(int facet, VRKRawCollint& fan) const;

  VRKMathPoint m_Centre;
  double m_Radius = 0;
};
