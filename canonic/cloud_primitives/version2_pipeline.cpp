/*
 * Runs the version-2 search and prepares the run for picking, both from the same first planes.
 * These are grown once and kept in _Backup, from which later runs restore them until
 * _BackupIsStale is set. AddNeededKinds and FinishRun also serve version 1.
 */
#include "cloud_primitives/adjacency.h"
#include "cloud_primitives/first_planes.h"
#include "cloud_primitives/pipelines.h"
#include "cloud_primitives/plane_detection.h"
#include "cloud_primitives/refinement.h"
#include "cloud_primitives/region_growing.h"
#include "cloud_primitives/results.h"
#include "cloud_primitives/spheres.h"
#include "cloud_primitives/tube_completion.h"
#include "cloud_primitives/tubes_from_planes.h"

namespace {

void Init_segmentation(CloudDetection& run) {
  PrepareGrowingRegion(run);
  DetectPlanesWithGrowingRegion(run);
  DetectPlanesWithNormalsPropagation(run);
  // Saved before tubes take points from the planes.
  run._Backup.clear();
  for (const PlanePrimitive* plane : run._Primitives.GetAll<PlanePrimitive>())
    run._Backup.push_back({plane->_Plane, plane->_Content, plane->_IsLeftOver});
}

void update_from_backup(CloudDetection& run) {
  // Owners from an earlier run must be gone before SetContent enters the restored planes.
  run._PrimitivesInv.assign(run._Points.size(), nullptr);
  for (const PlaneBackup& backup : run._Backup) {
    auto& plane = run._Primitives.Insert(std::make_unique<PlanePrimitive>());
    plane._Plane = backup.plane;
    plane._IsLeftOver = backup.isLeftOver;
    SetContent(run, plane, backup.content);
  }
}

// The planes that the run and the picking start from: grown anew, or taken up again when no setting has
// changed since.
void SegmentIntoFirstPlanes(CloudDetection& run) {
  // An empty backup counts as none, so a cloud without planes is grown anew each time.
  if (run._Backup.empty() || run._BackupIsStale)
    Init_segmentation(run);
  else
    update_from_backup(run);
  run._BackupIsStale = false;
  run._Random.seed(0);  // growing has used some numbers, taking up again has not
  // Needed here although Init_segmentation calls it too: the way through the backup has not.
  PrepareGrowingRegion(run);
  DetectPlaneRoundNamedPoint(run);  // not in the backup: the next run may name another point
}

void CloseFirstPlanes(CloudDetection& run) {
  SetFirstPlanes(run);
  update_planar_topology(run);
}

}  // namespace

void StartPickAnew(CloudDetection& run) {
  ClearPrimitivesDetection(run);
  run._Random.seed(0);
  SegmentIntoFirstPlanes(run);
  CloseFirstPlanes(run);
  run._IsReadyForPicks = true;
}

int AddNeededKinds(int searchMode) {
  using enum CloudDetection::SearchBits;
  // The first match decides: a mode with PLANES comes back unchanged, TUBES alone gains PLANES,
  // and JUNCTIONS alone gains PLANES and TUBES.
  if (searchMode & PLANES) return searchMode;
  if (searchMode & (TUBES | SPHERES | CONES)) return searchMode | PLANES;
  return searchMode & JUNCTIONS ? searchMode | PLANES | TUBES : searchMode;
}

void FinishRun(CloudDetection& run, int kinds) {
  DetectSpheresAndCones(run);
  if (kinds & CloudDetection::PLANES) {
    JoinPiecesOfPlanes(run);
    NewRefinePlanes(run);
  }
  if (kinds & CloudDetection::TUBES) KeepTouchingNeighbors(run);
  CloseDetection(run);
}

void call_new_run_v2(CloudDetection& run) {
  const int kinds = AddNeededKinds(run._SearchMode);
  if (kinds & CloudDetection::PLANES) {
    SegmentIntoFirstPlanes(run);
    CloseFirstPlanes(run);
  }
  // TUBES never comes without PLANES after AddNeededKinds, so the first planes are there.
  if (kinds & CloudDetection::TUBES) {
    DetectCylinderWithRansacBqv_new(run);
    CompleteTubes(run);
    run._Primitives.SortPrimitivesByDecreasingSize();
  }
  FinishRun(run, kinds);
}
