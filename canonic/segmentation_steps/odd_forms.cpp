#include "segmentation_steps/steps.h"

namespace {

// The search for fillets takes most cones too, so it comes last.
void DetectAnyForm(SegmentationRun& run, int id) {
  if (DetectOneForm(run, id, kAllButFillets, true) == id) DetectOneForm(run, id, kFillets, true);
}

void CheckTorus(SegmentationRun& run, int id, TorusValues& torus) {
  if (torus.HasHole() || Is<SphereValues>(GetTrueForm(torus))) return;
  if (std::abs(torus.minor - torus.major) < 0.001 * run.lengths.unit)
    std::swap(torus.minor, torus.major);
  else
    DetectAnyForm(run, id);
}

}  // namespace

void RecognizeOddForms(SegmentationRun& run) {
  for (int id = 1, count = run.segments.GetNbPatchs(); id <= count; ++id) {
    VRKPolyGeometric2DPatch* patch = run.segments.GetPatch(id);
    if (!patch || patch->GetNbElements() == 0) continue;
    if (auto* torus = std::get_if<TorusValues>(&patch->_Form))
      CheckTorus(run, id, *torus);
    else if (const auto* fillet = run.segments.GetPatchAs<VRKPolyFilletPatch>(id)) {
      if (fillet->_Radius > run.options._FilletMaxRadius) run.segments.ReplacePatch<VRKPolyFreeSurfPatch>(id);
    } else if (patch->IsFreeSurf())
      DetectAnyForm(run, id);
  }
}
