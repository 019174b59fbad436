#include "kernels/folded_angle.h"
#include "kernels/form_measure.h"
#include "mesh/mesh_copy.h"
#include "part_surface/facets_on_form.h"
#include "segmentation_steps/steps.h"
#include "segments/patch_geometry.h"
#include "segments/patch_topology.h"
#include "system/parallel.h"

namespace {

using Recogniser = VRKPolyCanonicRecognizePolyFace;

// What the recogniser takes a patch for.
struct Recognised {
  CanonicForm form;         // nothing for a fillet
  double filletRadius = 0;  // and what follows
  std::vector<SectionOnVertex> sections;
  bool isClosed = false;
};

std::optional<Recognised> Recognise(const SegmentationRun& run, const VRKRawCollint& facets,
                                    const Recogniser::Switches& switches) {
  const VRKPolyPtr<VRKIPolyMesh> face = VRKPolyMeshCopyOper().Run(run.mesh, facets);
  if (!face) return std::nullopt;

  Recogniser recogniser(*face);
  recogniser.SetDetectOption(switches);
  if (switches[Recogniser::Fillet]) {
    recogniser.SetMaxRadius(run.options._FilletMaxRadius);
    recogniser.SetFiltreAlignPts(true);
  }
  if (recogniser.Run() != 0) return std::nullopt;
  VRKPolyGeometricForm record;
  recogniser.GetType(record);
  Recognised found;
  found.form = ReadRecord(record);
  if (IsNothing(found.form) && !record.GetFilletParameters(found.filletRadius)) return std::nullopt;
  recogniser.GetParameters(found.sections, found.isClosed);
  return found;
}

// Reads the patch and the mesh beside it alone, so that many are asked about at once. One that shows no form
// is not asked again until its triangles change.
std::optional<Recognised> Recognise(SegmentationRun& run, int id, const Recogniser::Switches& switches,
                                    bool isForced) {
  const VRKPolyGeometric2DPatch* patch = run.segments.GetPatch(id);
  if (!patch || patch->GetNbElements() == 0 || !(patch->IsFreeSurf() || isForced)) return std::nullopt;
  std::uint32_t& formless = run._StampsWithoutForm[id][switches[Recogniser::Fillet]];
  const std::uint32_t stamp = run.segments.GetPartition().GetStamp(id);
  if (formless == stamp) return std::nullopt;
  const VRKRawCollint facets = patch->GetElements();
  auto found = Recognise(run, facets, switches);
  if (found && !FollowForm(run.mesh, facets, found->form)) found.reset();
  if (!found) formless = stamp;
  return found;
}

void MakeRoom(SegmentationRun& run, const VRKRawCollint& patches) {
  const std::size_t size = patches.Size() > 0 ? *std::max_element(patches.begin(), patches.end()) + 1 : 0;
  if (run._StampsWithoutForm.size() < size) run._StampsWithoutForm.resize(size);
}

int AddFillet(VRKPolySegmentManager& segments, Recognised& found) {
  VRKPolyFilletPatch& fillet = segments.AddFilletPatch();
  fillet._Radius = found.filletRadius;
  fillet.SetSections(found.isClosed, std::move(found.sections));
  return fillet.GetId();
}

// Gives the patch that has taken the place of the former one.
int Replace(SegmentationRun& run, int id, Recognised found) {
  const bool isFillet = IsNothing(found.form);
  run.report._ZonesToDebug.Append(isFillet ? int(VRKPolyGeometricForm::Fillet) : GetRecordType(found.form));
  const int added =
      isFillet ? AddFillet(run.segments, found) : run.segments.AddPatchOfForm(found.form).GetId();
  run.segments.AbsorbPatch(added, id);
  return added;
}

}  // namespace

int DetectOneForm(SegmentationRun& run, int id, const Recogniser::Switches& switches, bool isForced) {
  MakeRoom(run, {id});
  auto found = Recognise(run, id, switches, isForced);
  return found ? Replace(run, id, std::move(*found)) : id;
}

VRKRawCollint DetectForms(SegmentationRun& run, const VRKRawCollint& patches,
                          std::span<const Recogniser::Switches> searches, bool areForced) {
  MakeRoom(run, patches);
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

CanonicForm RecogniseForm(const SegmentationRun& run, const VRKRawCollint& facets) {
  const auto found = Recognise(run, facets, kAllButFillets);
  return found ? found->form : CanonicForm();
}

namespace {

// Ten symmetric corners lie on some torus, also those of a block with a hip roof. Round surfaces fold by
// less: by 70 degrees on an octahedron, by 72 on a tube of five sides.
bool HasSharpFold(const SegmentationRun& run, const VRKRawCollint& facets) {
  constexpr double kSharp = 78;  // degrees
  return std::ranges::any_of(facets, [&](int facet) {
    return std::ranges::any_of(VRKTrianglesBeside(run.mesh, facet), [&](int next) {
      return FoldedAngle(run._FacetNormals[facet], run._FacetNormals[next]) > kSharp;
    });
  });
}

}  // namespace

void JoinLoneFace(SegmentationRun& run) {
  constexpr int kFewest = 10;       // triangles; fewer lie on many forms
  constexpr double kDeepest = 0.2;  // of the radius, where the middle of a triangle may lie
  const VRKRawCollint patches = run.segments.GetPartition().GetSubSets();
  VRKRawCollint facets;
  for (const int patch : patches) facets.Append(run.segments.GetPatch(patch)->GetElements());
  if (facets.Size() < kFewest || 2 * patches.Size() <= facets.Size() || HasSharpFold(run, facets)) return;
  const CanonicForm form = RecogniseForm(run, facets);
  if (IsNothing(form) || Is<PlaneValues>(form)) return;
  const auto isWithin = [&](const std::vector<VRKMathPoint>& points, double tolerance) {
    return GetLargestDistance(form, points) <= tolerance;
  };
  // An estimated Sag expects triangles that are small beside the radius.
  const double sag = run.options._ForceComputeSag ? kDeepest * GetRadii(form).first : run.tolerances._Sag;
  if (!isWithin(GetPositions(run.mesh, GetVerticesOfFacets(run.mesh, facets)), run.tolerances._Exact) ||
      !isWithin(GetCentres(run, facets), sag))
    return;
  const int whole = run.segments.AddPatchOfForm(form).GetId();
  for (const int patch : patches) run.segments.AbsorbPatch(whole, patch);
}

void LastCallForDetectForms(SegmentationRun& run) {
  DetectForms(run, run.segments.GetPartition().GetSubSets(), std::span(&kAllButFillets, 1), false);
}
