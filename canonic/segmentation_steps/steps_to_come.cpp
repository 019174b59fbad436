#include "segmentation_steps/steps.h"

// Steps that are not written yet and change nothing. Whoever writes one takes it out of here.

void CorrectionPlanarSurf(SegmentationRun&) {}
bool ExtrairePlanarPatch(SegmentationRun&) {
  return false;
}
void SegmentationOfFreeSurf(SegmentationRun&) {}
int DetectOneForm(SegmentationRun&, int patch, const VRKPolyCanonicRecognizePolyFace::Switches&, bool) {
  return patch;
}
void LastCallForDetectForms(SegmentationRun&) {}
void PatchsCleaner(SegmentationRun&) {}
void PatchsBorderCleaner(SegmentationRun&) {}
void MergeFilletStep(SegmentationRun&) {}
