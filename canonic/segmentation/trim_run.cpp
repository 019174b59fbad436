/*
 * Rebuilds a run's patches from stored forms and triangle sets, lets TrimFilletStep divide the
 * fillets, and puts the outcome back into the caller's partition and layer.
 */
#include "segmentation/trim_run.h"

#include "segmentation_steps/steps.h"
#include "segments/patch_record.h"
#include "segments/patch_topology.h"
#include "system/output.h"

int TrimFillets(const VRKIPolySurface& surface, const SegmentationOptions& options,
                SegmentationReport& report, VRKPolyIntegerSetPartition& partition,
                VRKPolySegmentLayer& layer) {
  std::ostream& out = VRKHVMOutput::GetOut();
  out << " On rentre dans le RunTrimFillet \n";
  if (surface.GetNbTriangles() == 0 || surface.GetNbTriangles() != surface.GetMaxTriangleIndex()) return 1;
  VRKPolyIntegerSetPartition patches;
  // The run fills a partition of its own, so the early returns further down leave the caller's as
  // it was.
  SegmentationRun run(surface, options, report, patches, nullptr);
  bool hasFillet = false;
  for (const int id : partition.GetSubSets()) {
    const VRKPolyGeometricForm form = layer.GetGeometricForm(id);
    const int patch = AddPatchOfRecord(run.segments, form).GetId();
    for (const int facet : partition.GetSubSetElements(id)) {
      if (facet > surface.GetNbTriangles()) return 1;
      run.segments.AddElementToPatch(facet, patch);
    }
    hasFillet |= form.IsFillet();
  }
  if (!hasFillet) return 0;

  out << " On rentre dans Decoupes Fillets ------ \n";
  InitAlloc(run);
  // Neighbourhoods depend on which triangles the patches hold, so they are made after the loop
  // above, not in it.
  for (const int id : patches.GetSubSets()) UpdatePatchNeighborhoodBqv(run, id);
  TrimFilletStep(run);
  if (!VerifNbTriangles(run)) out << " ------------- Attention triangles dupliques : Apres TrimFilletStep \n";

  // No failure is returned after this point, so the old patches may go.
  partition.Empty();
  for (const int patch : patches.GetSubSets()) {
    const int id = partition.MakeSubSet();
    for (const int facet : patches.GetSubSetElements(patch)) partition.AddElementToSubSet(facet, id);
    layer.SetGeometricForm(id, GetRefinedFormOfPatch(*run.segments.GetPatch(patch), run.lengths));
  }
  return 0;
}
