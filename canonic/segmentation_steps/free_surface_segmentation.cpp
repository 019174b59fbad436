#include "mesh/mesh_copy.h"
#include "segmentation_steps/steps.h"
#include "segments/patch_record.h"
#include "segments/patch_topology.h"

namespace {

SegmentationOptions GetOptions() {
  SegmentationOptions options;
  VRKPolyCanonicDetectFlags& flags = options._DetectFlags;
  flags._Bands2Circles = flags._Bands1Circle = flags._BandsUniform = 1;
  flags._CylinderConeDetection = flags._TorusDetection = flags._FilletDetection = 1;
  flags._PlaneSurfDetection = flags._FreeSurfDetection = 1;
  return options;
}

void CreatePatchFromGeoForm(SegmentationRun& run, const VRKPolyGeometricForm& form,
                            const VRKRawCollint& facets) {
  VRKPolyGeometric2DPatch& patch = AddPatchOfRecord(run.segments, form);
  if (auto* planar = As<VRKPolyPlanarPatch>(patch)) planar->_SeedId = facets[1];
  for (const int facet : facets) MoveFacetToPatch(run, facet, patch.GetId());
}

}  // namespace

void SegmentationOfFreeSurf(SegmentationRun& run) {
  for (const int id : run.segments.GetPartition().GetSubSets()) {
    if (!run.segments.GetPatchAs<VRKPolyFreeSurfPatch>(id)) continue;
    const VRKRawCollint facets = run.segments.GetPatch(id)->GetElements();
    const VRKPolyPtr<VRKIPolyMesh> surface = VRKPolyMeshCopyOper().Run(run.mesh, facets);
    SegmentationReport report;
    VRKPolyIntegerSetPartition partition;
    VRKPolySegmentLayer layer;
    if (!surface || run.runWithMerges(*surface, GetOptions(), report, partition, layer) < 0) continue;
    for (const int part : partition.GetSubSets()) {
      VRKRawCollint found;
      for (const int facet : partition.GetSubSetElements(part)) found.Append(facets[facet]);
      CreatePatchFromGeoForm(run, layer.GetGeometricForm(part), found);
    }
    // Triangles that the inner run took out as too thin stay with the old patch.
    if (run.segments.GetPatch(id)->GetNbElements() == 0) run.segments.RemovePatch(id);
  }
}
