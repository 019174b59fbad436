#include "mesh/mesh_copy.h"
#include "segmentation_steps/steps.h"
#include "segments/patch_record.h"
#include "segments/patch_topology.h"

namespace {

using Recogniser = VRKPolyCanonicRecognizePolyFace;

void SetSections(const Recogniser& recogniser, VRKPolyFilletPatch& fillet) {
  std::vector<SectionOnVertex> sections;
  bool isClosed = false;
  recogniser.GetParameters(sections, isClosed);
  fillet.SetSections(isClosed, std::move(sections));
}

}  // namespace

int DetectOneForm(SegmentationRun& run, int id, const Recogniser::Switches& switches, bool isForced) {
  const VRKPolyGeometric2DPatch* patch = run.segments.GetPatch(id);
  if (!patch || patch->GetNbElements() == 0 || !(patch->IsFreeSurf() || isForced)) return id;
  const VRKRawCollint facets = patch->GetElements();
  const VRKPolyPtr<VRKIPolyMesh> face = VRKPolyMeshCopyOper().Run(run.mesh, facets);
  if (!face) return id;

  Recogniser recogniser(*face);
  recogniser.SetDetectOption(switches);
  if (switches[Recogniser::Fillet]) {
    recogniser.SetMaxRadius(run.options._FilletMaxRadius);
    recogniser.SetFiltreAlignPts(true);
  }
  VRKPolyGeometricForm form;
  if (recogniser.Run() != 0) return id;
  recogniser.GetType(form);
  if (form.GetType() == VRKPolyGeometricForm::Untyped || form.GetType() == VRKPolyGeometricForm::FreeSurface)
    return id;

  run.report._ZonesToDebug.Append(form.GetType());
  VRKPolyGeometric2DPatch& added = AddPatchOfRecord(run.segments, form);
  if (added.IsFillet()) SetSections(recogniser, static_cast<VRKPolyFilletPatch&>(added));
  run.segments.AbsorbPatch(added.GetId(), id);
  return added.GetId();
}

void LastCallForDetectForms(SegmentationRun& run) {
  for (const int id : run.segments.GetPartition().GetSubSets()) DetectOneForm(run, id, kAllButFillets, false);
}
