/*
 * Looks for tubes, junctions and planes in this order, each only if its bit is set in the search
 * mode, and closes the detection in any case.
 */
#include "cloud_primitives/junctions.h"
#include "cloud_primitives/pipelines.h"
#include "cloud_primitives/plane_detection.h"
#include "cloud_primitives/region_growing.h"
#include "cloud_primitives/results.h"
#include "cloud_primitives/tube_growing.h"

void call_old_run(CloudDetection& run) {
  PrepareGrowingRegion(run);
  if (run._SearchMode & CloudDetection::TUBES) {
    DetectCylindersWithGrowingRegion(run);
    run._Primitives.SortPrimitivesByDecreasingSize();
    MergeBrokenPrimitives(run);
  }
  if (run._SearchMode & CloudDetection::JUNCTIONS) DetectPipingJunctions(run);
  if (run._SearchMode & CloudDetection::PLANES) {
    // Growing is prepared afresh, as the search for tubes and junctions may have come in between.
    PrepareGrowingRegion(run);
    DetectPlanesWithGrowingRegion(run);
    JoinPiecesOfPlanes(run);
    run._Primitives.SortPrimitivesByDecreasingSize();
  }
  CloseDetection(run);
}
