/*
 * In the first analysis round, measures how far the circles of cylinder and cone bands bend
 * between their vertices and sets the run's tolerances from that. Every round then turns tori and
 * spheres that lie far off their own vertices into free surfaces.
 */
#include "kernels/form_measure.h"
#include "segmentation_steps/steps.h"
#include "segments/patch_geometry.h"

namespace {

double GetLargestDeviation(const VRKPolyCircleChain& circle) {
  double largest = 0;
  // The chain counts from 1; with fewer than two vertices the result is 0.
  for (int k = 1; k < circle._Chain.Size(); ++k)
    largest = std::max(largest, circle.DistanceToEdgeMiddle(circle._Chain[k], circle._Chain[k + 1]));
  return largest;
}

// How far the edges of the bands' circles bend inside them tells what later steps may tolerate.
void MeasureBands(SegmentationRun& run) {
  double ofCones = 0;
  bool hasBands = false;
  run._BandDeviationMax = 0;
  // Stays infinite when no cylinder band is measured.
  run._BandDeviationMin = VRKMathInfinite;
  for (const int id : run.segments.GetPartition().GetSubSets()) {
    VRKPolyBandPatch* band = run.segments.GetBandPatch(id);
    if (!band || !(band->IsCylinder() || band->IsCone()) || !band->GetFirstCircle() ||
        !band->GetSecondCircle())
      continue;
    hasBands = true;
    const double deviation =
        std::max(GetLargestDeviation(*band->GetFirstCircle()), GetLargestDeviation(*band->GetSecondCircle()));
    if (band->IsCone()) {
      // Cones count only where no cylinder band bends at all.
      ofCones = std::max(ofCones, deviation);
      continue;
    }
    band->_BandTolerance = deviation;
    run._BandDeviationMax = std::max(run._BandDeviationMax, deviation);
    run._BandDeviationMin = std::min(run._BandDeviationMin, deviation);
  }
  // With a Sag of 0.1 and cylinder deviations of 0.004 and 0.03, both tolerances become 0.03;
  // without bands both are 0.01.
  run._CylinderTolerance = std::max(run._BandDeviationMax, run.tolerances._Sag / 10);
  run._BandTolerance = !hasBands                   ? run._CylinderTolerance
                       : run._BandDeviationMax > 0 ? run._BandDeviationMax
                                                   : ofCones;
}

}  // namespace

void AnalyseTorusPatchs(SegmentationRun& run) {
  if (run._AnalysisRound == 1) MeasureBands(run);
  for (const int id : run.segments.GetPartition().GetSubSets()) {
    const VRKPolyGeometric2DPatch& patch = *run.segments.GetPatch(id);
    if (!patch.IsTorus() && !patch.IsSphere()) continue;
    const VRKRawCollint vertices = GetVerticesOfFacets(run.mesh, patch.GetElements());
    // A coarse limit: a sphere of radius 5 goes only when a vertex is more than 10 from its
    // centre.
    if (GetLargestDistance(patch._Form, GetPositions(run.mesh, vertices)) > GetLargestRadius(patch._Form))
      run.segments.ReplacePatch<VRKPolyFreeSurfPatch>(id);
  }
}
