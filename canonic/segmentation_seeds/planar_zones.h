#pragma once

#include "segments/patch_finder.h"

// Joins neighbouring seed planes whose vertices lie within Exact of one plane: a face that is flat but for
// noise.
class VRKPolyPlanarZoneFinder : public VRKPolyPatchFinder {
 public:
  using VRKPolyPatchFinder::VRKPolyPatchFinder;

  // The zone round a seed plane becomes a planar patch, a single seed too. Other numbers do nothing.
  void BuildPlanarPatch(int seed);

 private:
  std::vector<int> m_FoundFrom;  // by patch: the seed whose zone took it last
};

// Joins planar patches that bend gently from one to the next and have triangles of like size into free
// surfaces.
class VRKPolyFreeSurfFinder : public VRKPolyPatchFinder {
 public:
  using VRKPolyPatchFinder::VRKPolyPatchFinder;

  void BuildFreeSurface(int planar);

 private:
  bool ArePlanarPatchesCompatible(const VRKPolyPlanarPatch& a, const VRKPolyPlanarPatch& b);
  double GetFacetSize(const VRKPolyPlanarPatch& patch);

  std::vector<int> m_MetFrom;        // by patch: the start that met it last
  std::vector<double> m_FacetSizes;  // by patch: squared longest median of its triangles; 0 = not measured
};
