#include "segmentation_steps/steps.h"

// Steps that are not written yet and change nothing. Whoever writes one takes it out of here.

void AnalysePlanarPatches(SegmentationRun&, bool) {}
void CorrectionPlanarSurf(SegmentationRun&) {}
bool ExtrairePlanarPatch(SegmentationRun&) {
  return false;
}
void AnalyseTorusPatchs(SegmentationRun&) {}
void AnalyseConePatchs(SegmentationRun&) {}
void AnalyseCylinderPatchs(SegmentationRun&) {}
void AnalyseConeCylinderPatchs(SegmentationRun&) {}
void MergesFreeSurfPatchs(SegmentationRun&) {}
void MergeTouchingFreeSurfs(SegmentationRun&) {}
void LastMergeOfFreeSurf(SegmentationRun&) {}
void AnalyseAllPatches(SegmentationRun&) {}
void SegmentationOfFreeSurf(SegmentationRun&) {}
void CorrectionConeCylinder_SagError(SegmentationRun&, double, double) {}
void CorrectionPatchs_SagError(SegmentationRun&, SagCorrection, double, double, bool) {}
void RemoveIsolateTriangles(SegmentationRun&) {}
void RemoveSmallPatches(SegmentationRun&) {}
int DetectOneForm(SegmentationRun&, int patch, const VRKPolyCanonicRecognizePolyFace::Switches&, bool) {
  return patch;
}
void LastCallForDetectForms(SegmentationRun&) {}
void PatchsCleaner(SegmentationRun&) {}
void PatchsBorderCleaner(SegmentationRun&) {}
void MergeFilletStep(SegmentationRun&) {}
