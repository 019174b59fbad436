#pragma once

#include "segments/patch_finder.h"
#include "segments/surface_on_form.h"

// Merges into a new form the seed planes and bands around it that lie on it: their corners within Exact, and
// what is between them about as deep as between its own.
class VRKPolyPlaneSeedAbsorber : public VRKPolyPatchFinder {
 public:
  using VRKPolyPatchFinder::VRKPolyPatchFinder;

  void AbsorbNeighbourSeeds(int form);

 private:
  FacetDistance GetMostDistances(const VRKPolyGeometric2DPatch& form) const;
  bool HasBetterForm(const VRKPolyGeometric2DPatch& patch, const CanonicForm& form) const;
  bool HasCornersOnForm(const VRKPolyGeometric2DPatch& patch, const VRKPolyGeometric2DPatch& form) const;
  bool IsSeedOnForm(int seed, const VRKPolyGeometric2DPatch& form) const;
};
