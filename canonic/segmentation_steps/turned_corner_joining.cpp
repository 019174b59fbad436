#include <map>

#include "kernels/form_measure.h"
#include "mesh_tools/facet_sets.h"
#include "part_surface/exactness.h"
#include "part_surface/turned_corners.h"
#include "segmentation_steps/steps.h"
#include "segments/patch_topology.h"
#include "system/number_set.h"
#include "system/parallel.h"

namespace {

// The first row of a round, a ball or a longer cone lies on a cone, too: it stays with the form that goes on
// beyond it. So do strips of one round that errors have parted.
bool IsPartOfForm(const SegmentationRun& run, const TurnedCorners& turned) {
  constexpr double kWhole = 0.8;  // of the area; a wrong form may have taken slivers from beside it
  for (const VRKRawCollint& corner : turned.corners) {
    std::map<int, double> taken;  // area by patch
    for (const int facet : corner) taken[run.segments.GetElementPatch(facet)] += run._FacetAreas[facet];
    for (const auto& [id, area] : taken)
      if (const VRKPolyGeometric2DPatch* patch = run.segments.GetPatch(id);
          patch && patch->IsBand() && area < kWhole * EstimateAreaOfPatch(run, *patch))
        return true;
  }
  return false;
}

// All patches there have the same form already, though others may lie between them.
bool IsKnown(const SegmentationRun& run, const TurnedCorners& turned) {
  const double near = run.lengths.GetCloseFit();
  VRKRawCollint facets, patches;
  for (const VRKRawCollint& corner : turned.corners) facets.Append(corner);
  for (const int facet : facets) patches.Append(run.segments.GetElementPatch(facet));
  patches.RemoveDuplicates();
  auto points = GetPositions(run.mesh, GetVerticesOfFacets(run.mesh, facets));
  std::erase_if(points, [&](const VRKMathPoint& p) { return GetDistance(turned.form, p) > near; });  // cut
  return std::ranges::all_of(patches, [&](int id) {
    const VRKPolyGeometric2DPatch* patch = run.segments.GetPatch(id);
    return patch && patch->_Form.index() == turned.form.index() &&
           GetLargestDistance(patch->_Form, points) <= near;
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

void JoinTurnedCorners(SegmentationRun& run) {
  const double rounding = GetRoundingOfCorners(run.mesh);
  const VRKRawCollint patches = run.segments.GetPartition().GetSubSets();
  std::vector<std::vector<TurnedCorners>> found(static_cast<std::size_t>(patches.Size()));
  VRKParallelFor(0, patches.Size(), [&](int i) {
    const VRKPolyGeometric2DPatch& patch = *run.segments.GetPatch(patches[i + 1]);
    if (patch.IsFlat()) found[i] = FindTurnedCorners(run.mesh, patch.GetElements(), rounding);
  });
  VRKNumberSet isMet;
  VRKRawCollint left;  // patches that have lost triangles
  for (const std::vector<TurnedCorners>& ofFace : found)
    for (const TurnedCorners& turned : ofFace) {
      if (IsPartOfForm(run, turned) || IsKnown(run, turned)) continue;
      for (const VRKRawCollint& corner : turned.corners) {
        const int id = run.segments.AddPatchOfForm(turned.form).GetId();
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
