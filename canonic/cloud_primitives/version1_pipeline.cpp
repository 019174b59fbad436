/*
 * Runs the version-1 search: planes, then tubes made from them, then the shared FinishRun.
 * AddNeededKinds widens the search mode first, so that tubes find their planes. _Coverage chooses
 * between two ways to detect and merge tubes.
 */
#include "cloud_primitives/first_planes.h"
#include "cloud_primitives/joining.h"
#include "cloud_primitives/pipelines.h"
#include "cloud_primitives/plane_detection.h"
#include "cloud_primitives/region_growing.h"
#include "cloud_primitives/tube_completion.h"
#include "cloud_primitives/version1_steps.h"

namespace {

void DetectPlanes(CloudDetection& run) {
  PrepareGrowingRegion(run);
  DetectPlanesWithGrowingRegion(run);
  SegmentationOfUnusedPoints(run);
  run._Primitives.SortPrimitivesByDecreasingSize();
  SetFirstPlanes(run);
}

void DetectTubes(CloudDetection& run) {
  constexpr int kMostPasses = 5;
  if (run._Coverage) {
    DetectCylinderWithRansac(run);
    run._Primitives.SortPrimitivesByDecreasingSize();
    MergeCylinders(run);
    return CompleteTubes(run);
  }
  DetectCylinderWithRansacBqv(run);
  run._Primitives.SortPrimitivesByDecreasingSize();
  for (int pass = 0; pass < kMostPasses; ++pass) {
    const int nbTubes = MergeCylindersBqv(run);
    // The first merge has already run, so both take their turn in each pass; only 0 from both ends
    // the loop early.
    if (nbTubes + MergeCylindersWithPlanesBqv(run) == 0) break;
  }
  CompleteTubes(run);
}

}  // namespace

void call_new_run_v1(CloudDetection& run) {
  const int kinds = AddNeededKinds(run._SearchMode);
  if (kinds & CloudDetection::PLANES) DetectPlanes(run);
  if (kinds & CloudDetection::TUBES) DetectTubes(run);
  FinishRun(run, kinds);
}
