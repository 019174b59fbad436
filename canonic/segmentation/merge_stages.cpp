#include "segmentation/merge_stages.h"

#include "segmentation_steps/steps.h"
#include "segments/patch_topology.h"
#include "system/output.h"

namespace {

void Check(const SegmentationRun& run, const char* label) {
  if (!VerifNbTriangles(run))
    VRKHVMOutput::GetOut() << " ------------- Attention triangles dupliques : " << label << "\n";
}

// Curved forms take what continues them. Bends of two cylinders come last: of longer ones these may be the
// ends of two.
void GrowCurvedForms(SegmentationRun& run) {
  JoinPiecesToBends(run);
  NewMethodForExpandCanonicsForms(run);
  JoinCylindersToBends(run, true);
  JoinRowsToTori(run);
  GrowTori(run);
  if (JoinCylindersToBends(run, false)) GrowTori(run);
  ReturnStripsToForms(run);
}

void CorrectSeeds(SegmentationRun& run) {
  CorrectionConeCylinder_SagError(run, 85, 60);
  Check(run, "Apres CorrectionConeCylinder_SagError ");
  CorrectionPatchs_SagError(run, SagCorrection::AllPatches, 85, run.tolerances._Align, false);
  Check(run, "Apres CorrectionPatchs_SagError_1 ");
  MergesPlanarPatchs(run);
  Check(run, "Apres MergesPlanarPatchs ");
}

void CheckTori(SegmentationRun& run) {
  AnalyseTorusPatchs(run);
  Check(run, "Apres AnalyseTorusPatchs ");
}

void CheckCones(SegmentationRun& run) {
  AnalyseConePatchs(run);
  Check(run, "Apres AnalyseConePatchs ");
}

void CheckCylinders(SegmentationRun& run) {
  AnalyseCylinderPatchs(run);
  Check(run, "Apres AnalyseCylinderPatchs ");
}

void MergeFreeSurfaces(SegmentationRun& run) {
  MergesFreeSurfPatchs(run);
  Check(run, "Apres MergesFreeSurfPatchs ");
}

void MergeSmallSurfaces(SegmentationRun& run) {
  AnalyseAllPatches(run);
  Check(run, "Apres AnalyseAllPatches ");
}

void CorrectCreases(SegmentationRun& run) {
  CorrectionPatchs_SagError(run, SagCorrection::AllPatches, 60, 30, true);
  Check(run, "Apres CorrectionPatchs_SagError_2 ");
  CorrectionPatchs_SagError(run, SagCorrection::Planes, 5, 1, false);
  Check(run, "Apres CorrectionPatchs_SagError_3 ");
  AnalysePlanarPatches(run, true);
  Check(run, "Apres AnalysePlanarPatches ");
}

void AnalyseOnceMore(SegmentationRun& run) {
  AnalyseConnexity(run);
  ++run._AnalysisRound;
  AnalyseTorusPatchs(run);
  Check(run, "Apres AnalyseTorusPatchs 2 ");
  AnalyseConePatchs(run);
  Check(run, "Apres AnalyseConePatchs 2 ");
  AnalyseCylinderPatchs(run);
  Check(run, "Apres AnalyseCylinderPatchs 2 ");
  AnalyseConnexity(run);
  GrowCurvedForms(run);
  Check(run, "Apres AnalyseConeCylinderPatchs ");
}

void SplitPatches(SegmentationRun& run) {
  JoinSpecks(run);
  if (run._SecondAnalysisRound) AnalyseOnceMore(run);
  AnalyseConnexity(run);
  Check(run, "Apres le AnalyseConnexityOfPatch ");
}

void JoinFreeSurfaces(SegmentationRun& run) {
  JoinSpecks(run);
  MergeTouchingFreeSurfs(run);
  RemoveIsolateTriangles(run);
  Check(run, "Apres le MergesTwoFreeSurf ");
  AnalysePlanarPatches(run, false);
  Check(run, "Apres AnalysePlanarPatches ");
}

void FindFormsInFreeSurfaces(SegmentationRun& run) {
  JoinSpecks(run);
  run._LateStages = true;
  run._TorusOnFreeSurf = true;
  NewMethodForDetectCanonicsForms(run, 64);
  Check(run, "Apres NewMethodForDetectCanonicsForms -> _StepMerge=10 ");
  GrowCurvedForms(run);
  Check(run, "Apres AnalyseConeCylinderPatchs -> _StepMerge=10 ");
  LastMergeOfFreeSurf(run);
  Check(run, "Apres LastMergeOfFreeSurf -> _StepMerge=10 ");
  RemoveIsolateTriangles(run);
  RemoveSmallPatches(run);
  Check(run, "Apres SmallFreeSurf/RemoveIsolateTriangles ->_StepMerge=10 ");
}

void ExtractPlanes(SegmentationRun& run) {
  constexpr int kMostRounds = 5;
  run._ExtractedPlaneFacets = VRKMapOfIntToInt();
  for (int round = 1, hasChanged = true; hasChanged && round <= kMostRounds; ++round) {
    hasChanged = ExtrairePlanarPatch(run);
    Check(run, "Apres ExtrairePlanarPatch ");
  }
}

void SeparatePlanes(SegmentationRun& run) {
  JoinSpecks(run);
  ExtractPlanes(run);
  AnalysePlanarPatches(run, false);
  Check(run, "Apres AnalysePlanarPatches ");
  run._TorusOnFreeSurf = false;
  NewMethodForDetectCanonicsForms(run, 64);
  AnalyseConnexity(run);
  Check(run, "_StepMerge = 11 ");
  AnalysePlanarPatches(run, false);
  Check(run, "Apres AnalysePlanarPatches ");
  RemoveIsolateTriangles(run);
  RemoveSmallPatches(run);
  Check(run, "Apres SmallFreeSurf/RemoveIsolateTriangles ->_StepMerge=11 ");
  CorrectionPlanarSurf(run);
  Check(run, "Apres CorrectionPatchs_SagError_3 ");
  AnalyseConnexity(run);
  LastCallForDetectForms(run);
  Check(run, "Apres LastCallForDetectForms ->_StepMerge=11 ");
  JoinPlanesToRounds(run);
  GrowCurvedForms(run);
  Check(run, "Apres AnalyseConeCylinderPatchs -> _StepMerge=11 ");
}

void CleanPatches(SegmentationRun& run) {
  PatchsCleaner(run);
  Check(run, "Apres le PatchsCleaner ");
}

void CleanBorders(SegmentationRun& run) {
  // As a modeller makes a mesh, or with noise that is slight or so large that it passes for waves.
  const bool isClean = run.lengths.noise == 0;
  if (isClean) JoinRingsOfPlanes(run);
  JoinRingsOfStrips(run);
  if (isClean) {
    FindExactBalls(run);
    FindExactTori(run);
    GrowExactForms(run);
  }
  RecognizeOddForms(run);
  MergeFilletStep(run);
  Check(run, "Apres MergeFilletStep ->_StepMerge=13 ");
  PatchsBorderCleaner(run);
  JoinSpecks(run);       // that it cuts off noisy faces
  GrowCurvedForms(run);  // strips of a neighbour have kept some apart till now
  TakePlainForms(run);
  if (isClean) {
    JoinCutFacets(run);
    KeepExactParts(run);
    GrowExactForms(run);
    MakeExactPlanes(run);
    JoinCrumbs(run);
    JoinTurnedCorners(run);
  }
  JoinRowsToBalls(run);
  JoinHalves(run);
  Check(run, "Apres le PatchsBorderCleaner->_StepMerge=13 ");
}

using Stage = void (*)(SegmentationRun&);
constexpr std::array<Stage, kNbMergeStages> kStages{
    CorrectSeeds,       CheckTori,      CheckCones,   CheckCylinders,   MergeFreeSurfaces,
    MergeSmallSurfaces, CorrectCreases, SplitPatches, JoinFreeSurfaces, FindFormsInFreeSurfaces,
    SeparatePlanes,     CleanPatches,   CleanBorders};
constexpr int kLastCountedStage = 11;

}  // namespace

void PrepareMergeStages(SegmentationRun& run) {
  InitAlloc(run);
  run._TotalArea = 0;
  for (const double area : run._FacetAreas) run._TotalArea += area;
  run._AreaPercent = run.lengths.areaOfBody / 100;
  Check(run, "Apres QKE Operateur ");
}

void RunMergeStage(SegmentationRun& run, int number) {
  run._CurrentStep = std::min(number, kLastCountedStage);
  kStages[static_cast<std::size_t>(number) - 1](run);
}

void RunMergeStages(SegmentationRun& run) {
  PrepareMergeStages(run);
  for (int number = 1; number <= std::min(run.options._StepMerge, kNbMergeStages); ++number)
    RunMergeStage(run, number);
  if (run.options._StepMerge >= kNbMergeStages) JoinLoneFace(run);
  if (run.options._SegmFreeSurf) {
    SegmentationOfFreeSurf(run);
    Check(run, "Apres TrimFilletStep ->_StepMerge=13 ");
  }
  run.segments.RemoveMergedPatchs();
}
