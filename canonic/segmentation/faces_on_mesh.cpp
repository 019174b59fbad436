#include "segmentation/faces_on_mesh.h"

#include "segments/patch_record.h"

std::optional<std::vector<int>> FindFacesOnMesh(SegmentationRun& run, const VRKIPolyMesh& mesh) {
  SegmentationOptions options = run.options;
  options.leastUnit = run.lengths.unit;
  options.leastDeviation = run.lengths.smoothDeviation;
  options.isPartOfRun = true;
  SegmentationReport report;
  VRKPolyIntegerSetPartition partition;
  VRKPolySegmentLayer layer;
  if (run.runWithMerges(mesh, options, report, partition, layer) != S_OK) return std::nullopt;
  run.report._ZonesToDebug.Append(report._ZonesToDebug);
  std::vector<int> patches(static_cast<std::size_t>(mesh.GetMaxTriangleIndex()) + 1);
  for (const int face : partition.GetSubSets()) {
    const int patch = AddPatchOfRecord(run.segments, layer.GetGeometricForm(face)).GetId();
    for (const int facet : partition.GetSubSetElements(face)) patches[facet] = patch;
  }
  return patches;
}
