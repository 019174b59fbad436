/*
 * Finds faces on a plainer mesh and gives each original triangle the patch of the plain triangle
 * it belongs to, or lists it as small-angled where that has none.
 */
#include "segmentation/plain_run.h"

#include "part_surface/plain_mesh.h"
#include "segmentation/faces_on_mesh.h"
#include "segmentation/merge_stages.h"

bool SegmentOnPlainMesh(SegmentationRun& run) {
  constexpr int kRefined = 2;  // times as many triangles; fewer do no harm
  if (run.lengths.noise > GetErrorOfDecimals(run.mesh)) return false;
  const PlainMesh plain(run.mesh, std::max(run.lengths.deviation, run.lengths.slightDeviation));
  const VRKIPolyMesh* mesh = plain.GetMesh();
  // For 1000 triangles the plain mesh may have 500 at most. Up to here the run is unchanged.
  if (!mesh || run.mesh.GetNbTriangles() < kRefined * mesh->GetNbTriangles()) return false;
  const auto faces = FindFacesOnMesh(run, *mesh);
  if (!faces) return false;
  for (const int facet : run.mesh.GetTriangleIterator())
    if (const int patch = (*faces)[plain.GetPlainTriangle(facet)]; patch != 0)
      run.segments.AddElementToPatch(facet, patch);
    else
      run.report._SmallAngleTriangles.Append(facet);
  run.segments.RemoveMergedPatchs();
  PrepareMergeStages(run);
  return true;
}
