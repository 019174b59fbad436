#include "segmentation_steps/steps.h"

namespace {

// The search for fillets takes most cones too, so it comes last.
void DetectAnyForm(SegmentationRun& run, int id) {
  if (DetectOneForm(run, id, kAllButFillets, true) == id) DetectOneForm(run, id, kFillets, true);
}

void CheckTorus(SegmentationRun& run, VRKPolyTorusPatch& torus) {
  double &minor = torus._MinorRadius, &major = torus._MajorRadius;
  if (major > minor || major < minor / 100) return;  // the latter is a sphere
  if (std::abs(minor - major) < 0.001)
    std::swap(minor, major);
  else
    DetectAnyForm(run, torus.GetId());
}

}  // namespace

void RecognizeOddForms(SegmentationRun& run) {
  for (int id = 1, count = run.segments.GetNbPatchs(); id <= count; ++id) {
    const VRKPolyGeometric2DPatch* patch = run.segments.GetPatch(id);
    if (!patch || patch->GetNbElements() == 0) continue;
    if (auto* torus = run.segments.GetPatchAs<VRKPolyTorusPatch>(id))
      CheckTorus(run, *torus);
    else if (const auto* fillet = run.segments.GetPatchAs<VRKPolyFilletPatch>(id)) {
      if (fillet->_Radius > run.options._FilletMaxRadius) run.segments.ReplacePatch<VRKPolyFreeSurfPatch>(id);
    } else if (patch->IsFreeSurf())
      DetectAnyForm(run, id);
  }
}
