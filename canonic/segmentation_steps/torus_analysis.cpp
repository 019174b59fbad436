#include "segmentation_steps/steps.h"
#include "segments/patch_geometry.h"

namespace {

double GetLargestDeviation(const VRKPolyCircleChain& circle) {
  double largest = 0;
  for (int k = 1; k < circle._Chain.Size(); ++k)
    largest = std::max(largest, circle.DistanceToEdgeMiddle(circle._Chain[k], circle._Chain[k + 1]));
  return largest;
}

// How far the edges of the bands' circles bend inside them tells what later steps may tolerate.
void MeasureBands(SegmentationRun& run) {
  double ofCones = 0;
  bool hasBands = false;
  run._BandDeviationMax = 0;
  run._BandDeviationMin = VRKMathInfinite;
  for (const int id : run.segments.GetPartition().GetSubSets()) {
    VRKPolyGeometric2DPatch& patch = *run.segments.GetPatch(id);
    if (!patch.IsCylinder() && !patch.IsCone()) continue;
    const auto& band = static_cast<const VRKPolyBandPatch&>(patch);
    if (!band.GetFirstCircle() || !band.GetSecondCircle()) continue;
    hasBands = true;
    const double deviation =
        std::max(GetLargestDeviation(*band.GetFirstCircle()), GetLargestDeviation(*band.GetSecondCircle()));
    if (patch.IsCone()) {
      ofCones = std::max(ofCones, deviation);
      continue;
    }
    static_cast<VRKPolyCylinderPatch&>(patch)._BandTolerance = deviation;
    run._BandDeviationMax = std::max(run._BandDeviationMax, deviation);
    run._BandDeviationMin = std::min(run._BandDeviationMin, deviation);
  }
  run._CylinderTolerance = std::max(run._BandDeviationMax, run.options._Tolerances._Sag / 10);
  run._BandTolerance = !hasBands                   ? run._CylinderTolerance
                       : run._BandDeviationMax > 0 ? run._BandDeviationMax
                                                   : ofCones;
}

}  // namespace

void AnalyseTorusPatchs(SegmentationRun& run) {
  if (run._AnalysisRound == 1) MeasureBands(run);
  for (const int id : run.segments.GetPartition().GetSubSets()) {
    const auto* torus = run.segments.GetPatchAs<VRKPolyTorusPatch>(id);
    if (!torus) continue;
    const double farthest = std::max(torus->_MinorRadius, torus->_MajorRadius);
    const VRKRawCollint vertices = GetVerticesOfFacets(run.mesh, torus->GetElements());
    if (std::any_of(vertices.begin(), vertices.end(), [&](int vertex) {
          return torus->DistanceToPoint(run.mesh.GetVertexPosition(vertex)) > farthest;
        }))
      run.segments.ReplacePatch<VRKPolyFreeSurfPatch>(id);
  }
}
