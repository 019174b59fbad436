#include "mesh/mesh_copy.h"
#include "segmentation_steps/steps.h"
#include "segments/patch_record.h"
#include "segments/patch_topology.h"
#include "system/parallel.h"

namespace {

using Recogniser = VRKPolyCanonicRecognizePolyFace;

// What the recogniser takes a patch for.
struct Recognised {
  VRKPolyGeometricForm form;
  std::vector<SectionOnVertex> sections;  // of a fillet
  bool isClosed = false;
};

// Reads the patch alone, so that many are asked about at once.
std::optional<Recognised> Recognise(const SegmentationRun& run, int id, const Recogniser::Switches& switches,
                                    bool isForced) {
  const VRKPolyGeometric2DPatch* patch = run.segments.GetPatch(id);
  if (!patch || patch->GetNbElements() == 0 || !(patch->IsFreeSurf() || isForced)) return std::nullopt;
  const VRKPolyPtr<VRKIPolyMesh> face = VRKPolyMeshCopyOper().Run(run.mesh, patch->GetElements());
  if (!face) return std::nullopt;

  Recogniser recogniser(*face);
  recogniser.SetDetectOption(switches);
  if (switches[Recogniser::Fillet]) {
    recogniser.SetMaxRadius(run.options._FilletMaxRadius);
    recogniser.SetFiltreAlignPts(true);
  }
  Recognised found;
  if (recogniser.Run() != 0) return std::nullopt;
  recogniser.GetType(found.form);
  if (found.form.GetType() == VRKPolyGeometricForm::Untyped ||
      found.form.GetType() == VRKPolyGeometricForm::FreeSurface)
    return std::nullopt;
  recogniser.GetParameters(found.sections, found.isClosed);
  return found;
}

// Gives the patch that has taken the place of the former one.
int Replace(SegmentationRun& run, int id, Recognised found) {
  run.report._ZonesToDebug.Append(found.form.GetType());
  VRKPolyGeometric2DPatch& added = AddPatchOfRecord(run.segments, found.form);
  if (auto* fillet = As<VRKPolyFilletPatch>(added))
    fillet->SetSections(found.isClosed, std::move(found.sections));
  run.segments.AbsorbPatch(added.GetId(), id);
  return added.GetId();
}

}  // namespace

int DetectOneForm(SegmentationRun& run, int id, const Recogniser::Switches& switches, bool isForced) {
  auto found = Recognise(run, id, switches, isForced);
  return found ? Replace(run, id, std::move(*found)) : id;
}

VRKRawCollint DetectForms(SegmentationRun& run, const VRKRawCollint& patches,
                          std::span<const Recogniser::Switches> searches, bool areForced) {
  std::vector<std::optional<Recognised>> found(static_cast<std::size_t>(patches.Size()));
  VRKParallelFor(0, patches.Size(), [&](int i) {
    for (const Recogniser::Switches& switches : searches)
      if (!found[i]) found[i] = Recognise(run, patches[i + 1], switches, areForced);
  });
  VRKRawCollint holders = patches;
  for (int i = 0; i < patches.Size(); ++i)
    if (found[i]) holders[i + 1] = Replace(run, patches[i + 1], std::move(*found[i]));
  return holders;
}

void LastCallForDetectForms(SegmentationRun& run) {
  DetectForms(run, run.segments.GetPartition().GetSubSets(), std::span(&kAllButFillets, 1), false);
}
