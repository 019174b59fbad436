#pragma once

#include "segments/patch_finder.h"

// Grows one patch from a triangle: recognises its form on a few triangles round the seed, spreads over all
// neighbours that match, fits the form once more to what was found and spreads anew. What the form is, and
// when a triangle matches, is up to the finders of planes, spheres and cylinders.
//
//   VRKPolyPlaneFinderWithInit finder(tolerances, segments);
//   if (finder.FindPatch(seed, patch) >= 0) finder.GetPlane(origin, normal);
class VRKPolyFinderWithInit : public VRKPolyPatchFinder {
 public:
  using VRKPolyPatchFinder::VRKPolyPatchFinder;
  virtual ~VRKPolyFinderWithInit() = default;

 protected:
  // The patch must be new. Triangles that belong to another one are crossed, but stay there. The form is
  // fitted anew as long as the patch grows by it, but no more often than told.
  HRESULT FindPatch(int seed, int patch, double tolerance, int mostFits = 1);

 private:
  virtual HRESULT InitPatch(int seed, VRKRawCollint& facets) = 0;
  virtual HRESULT ComputeCharacteristics(const VRKRawCollint& facets) = 0;  // fits the form
  virtual bool IsFacetMatching(int facet, double tolerance) const = 0;
  // Takes what the form of the whole patch tells to belong to it.
  virtual HRESULT CompletePatch(VRKRawCollint& /*facets*/) { return S_OK; }

  HRESULT SecondWave(int seed, VRKRawCollint& facets);
  HRESULT AddFacetsToPatch(int patch, const VRKRawCollint& facets);

  double m_Tolerance = 0.5;
};

// Running mean of normals in which the last one weighs half. Triangles that are turned over count as well.
inline VRKMathVector FoldNormal(const VRKMathVector& mean, const VRKMathVector& normal) {
  return (Dot(mean, normal) < 0 ? mean - normal : mean + normal) / 2;
}
