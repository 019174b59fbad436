#include "segmentation_steps/steps.h"

namespace {

bool IsSoundTorus(const SegmentationRun& run, TorusValues& torus) {
  if (torus.HasHole() || Is<SphereValues>(GetTrueForm(torus))) return true;
  if (std::abs(torus.minor - torus.major) >= 0.001 * run.lengths.unit) return false;
  std::swap(torus.minor, torus.major);
  return true;
}

}  // namespace

void RecognizeOddForms(SegmentationRun& run) {
  VRKRawCollint odd;
  for (const int id : run.segments.GetPartition().GetSubSets()) {
    VRKPolyGeometric2DPatch& patch = *run.segments.GetPatch(id);
    auto* torus = std::get_if<TorusValues>(&patch._Form);
    if (patch.IsFreeSurf() || (torus && !IsSoundTorus(run, *torus))) odd.Append(id);
    if (const auto* fillet = run.segments.GetPatchAs<VRKPolyFilletPatch>(id);
        fillet && run.options.IsTooWideForFillets(fillet->_Radius))
      run.segments.ReplacePatch<VRKPolyFreeSurfPatch>(id);
  }
  // The search for fillets takes most cones too, so it comes last.
  DetectForms(run, odd, std::array{kAllButFillets, kFillets}, true);
}
