#include "kernels/folded_angle.h"
#include "segmentation_steps/steps.h"
#include "segments/patch_comparison.h"
#include "segments/patch_topology.h"
#include "system/number_set.h"

namespace {

// Those that lean on a flat side as the next one round a circle does.
VRKRawCollint GetNextSides(const SegmentationRun& run, int side) {
  constexpr double kLeast = 5, kMost = 31;  // degrees; sides are 30 apart on twelve
  constexpr double kAlike = 1.1;  // ratio of the areas, which the chamfers beside the sides do not have
  const VRKPolyGeometric2DPatch& patch = *run.segments.GetPatch(side);
  VRKRawCollint next;
  for (const int id : run.segments.GetPatchNeighbors(side)) {
    const VRKPolyGeometric2DPatch& other = *run.segments.GetPatch(id);
    if (!other.IsFlat()) continue;
    const double turn = FoldedAngle(GetAxis(patch._Form), GetAxis(other._Form));
    if (turn > kLeast && turn < kMost &&
        GetSizeRatio(EstimateAreaOfPatch(run, patch), EstimateAreaOfPatch(run, other)) < kAlike)
      next.Append(id);
  }
  return next;
}

// From one side round to the same again; empty where it does not close, branches, or has been before.
VRKRawCollint FollowRing(const SegmentationRun& run, int start, VRKNumberSet& isMet) {
  VRKRawCollint ring;
  for (int side = start, before = 0; side != start || ring.Size() == 0;) {
    const VRKRawCollint next = GetNextSides(run, side);
    if (next.Size() != 2 || !isMet.Insert(side)) return {};
    ring.Append(side);
    const int last = side;
    side = next[1] == before ? next[2] : next[1];
    before = last;
  }
  return ring;
}

}  // namespace

void JoinRingsOfPlanes(SegmentationRun& run) {
  constexpr int kFewest = 12;
  if (!run.options._ForceComputeSag) return;
  VRKNumberSet isMet;
  for (const int id : run.segments.GetPartition().GetSubSets()) {
    if (isMet.Contains(id) || !run.segments.IsPatchRegistred(id) || !run.segments.GetPatch(id)->IsFlat())
      continue;
    const VRKRawCollint ring = FollowRing(run, id, isMet);
    if (ring.Size() < kFewest) continue;
    VRKRawCollint facets;
    for (const int side : ring) facets.Append(run.segments.GetPatch(side)->GetElements());
    const CanonicForm form = RecogniseForm(run, facets);
    if (!Is<CylinderValues>(form) && !Is<TruncatedCone>(form)) continue;
    const int whole = run.segments.AddPatchOfForm(form).GetId();
    for (const int side : ring) run.segments.AbsorbPatch(whole, side);
  }
}
