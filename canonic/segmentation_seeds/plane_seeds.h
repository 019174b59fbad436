#pragma once

#include "segments/patch_finder.h"

// Covers a surface with seed planes: connected triangles whose normals agree with that of the first one to
// within AlignExact. On a curved surface that is a triangle or a quadrangle each, and the finders of bands go
// from one to the next by their corners.
class VRKPolyPlaneSeedFinder : public VRKPolyPatchFinder {
 public:
  VRKPolyPlaneSeedFinder(const VRKPolyCanonicTolerances& tolerances, VRKPolySegmentManager& segments);

  // The seed plane that grows from a triangle over those that no patch holds; it has no outline yet.
  VRKPolyPlanePatch& FindPlaneFromFacet(int facet);
  // Of all seeds from this number on, side by side.
  void SetOutlines(int firstSeed);

 private:
  void Grow(VRKPolyPlanePatch& seed);
  void SetOutline(VRKPolyPlanePatch& seed) const;
  void RemoveStraightVertices(VRKRawCollint& loop) const;

  const VRKIPolySurface& m_Surface;
  VRKRawColl<VRKMathVector> m_Normals;  // by triangle; slivers have those of their neighbourhood
};
