#pragma once

#include "segments/patch_finder.h"

// Merges into a new form the seed planes and bands around it that lie on it: corners within Exact, triangle
// centres within Sag.
class VRKPolyPlaneSeedAbsorber : public VRKPolyPatchFinder {
 public:
  using VRKPolyPatchFinder::VRKPolyPatchFinder;

  void AbsorbNeighbourSeeds(int form);

 private:
  bool IsPatchOnForm(const VRKPolyGeometric2DPatch& patch, const VRKPolyGeometric2DPatch& form) const;
  bool IsSeedOnForm(int seed, const VRKPolyGeometric2DPatch& form) const;
};
