#include "kernels/corner_chamfers.h"

#include <map>

#include "kernels/exactness.h"
#include "segmentation_steps/steps.h"
#include "segments/patch_topology.h"
#include "system/number_set.h"
#include "system/parallel.h"

namespace {

// The first row of a round, a ball or a longer cone lies on a cone, too: it stays with the form that goes on
// beyond it.
bool IsPartOfForm(const SegmentationRun& run, const CornerChamfer& chamfer) {
  constexpr double kWhole = 0.8;  // of the area; a wrong form may have taken slivers from beside it
  std::map<int, double> taken;    // area by patch
  for (const VRKRawCollint& corner : chamfer.corners)
    for (const int facet : corner) taken[run.segments.GetElementPatch(facet)] += run._FacetAreas[facet];
  return std::ranges::any_of(taken, [&](const auto& ofPatch) {
    const VRKPolyGeometric2DPatch* patch = run.segments.GetPatch(ofPatch.first);
    return patch && patch->IsBand() && ofPatch.second < kWhole * EstimateAreaOfPatch(run, *patch);
  });
}

// A curved form that had taken corners and more was wrong.
void RecogniseRests(SegmentationRun& run, const VRKRawCollint& patches) {
  VRKRawCollint rests;
  for (int id : patches) {
    const VRKPolyGeometric2DPatch* patch = run.segments.GetPatch(id);
    if (!patch || patch->GetNbElements() == 0) continue;
    if (patch->IsBand()) id = run.segments.ReplacePatch<VRKPolyFreeSurfPatch>(id).GetId();
    const VRKRawCollint pieces = AnalyseConnexityOfPatch(run, id, true);
    rests.Append(pieces.Size() > 0 ? pieces : VRKRawCollint{id});
  }
  DetectForms(run, rests, std::span(&kAllButFillets, 1), false);
}

}  // namespace

void JoinCornerChamfers(SegmentationRun& run) {
  if (run.lengths.noise > 0) return;
  const double rounding = GetRoundingOfCorners(run.mesh);
  const VRKRawCollint patches = run.segments.GetPartition().GetSubSets();
  std::vector<std::vector<CornerChamfer>> chamfers(static_cast<std::size_t>(patches.Size()));
  VRKParallelFor(0, patches.Size(), [&](int i) {
    const VRKPolyGeometric2DPatch& patch = *run.segments.GetPatch(patches[i + 1]);
    if (patch.IsFlat()) chamfers[i] = FindCornerChamfers(run.mesh, patch.GetElements(), rounding);
  });
  VRKNumberSet isMet;
  VRKRawCollint left;  // patches that have lost triangles
  for (const std::vector<CornerChamfer>& ofFace : chamfers)
    for (const CornerChamfer& chamfer : ofFace) {
      if (IsPartOfForm(run, chamfer)) continue;
      for (const VRKRawCollint& corner : chamfer.corners) {
        const int id = run.segments.AddPatchOfForm(chamfer.cone).GetId();
        for (const int facet : corner) {
          if (const int former = run.segments.GetElementPatch(facet); isMet.Insert(former))
            left.Append(former);
          MoveFacetToPatch(run, facet, id);
        }
      }
    }
  RecogniseRests(run, left);
  run.segments.RemoveMergedPatchs();
}
