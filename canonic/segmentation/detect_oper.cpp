/*
 * Holds the settings of the detection operator and runs the segmentation of surfaces and curves
 * with them. Setters change the stored options, which a surface run copies before it adds
 * tolerances of its own. Such a run checks the mesh, turns and separates its bodies where needed,
 * then tries in turn a run by bodies, on a coarser mesh and on a plain one; where none applies, it
 * seeds patches and merges them. Forms go to the layer, and lists and figures to a report that the
 * getters read afterwards. Curves go straight to the arc search and leave the report alone.
 */
#include <cstdlib>
#include <optional>

#include "VRKPolyCanonicDetectOper.h"
#include "kernels/default_sag.h"
#include "mesh_tools/checks.h"
#include "part_surface/plain_mesh.h"
#include "part_surface/touching_bodies.h"
#include "segmentation/body_runs.h"
#include "segmentation/coarse_run.h"
#include "segmentation/curve_run.h"
#include "segmentation/merge_stages.h"
#include "segmentation/plain_run.h"
#include "segmentation/run_report.h"
#include "segmentation/seeding.h"
#include "segmentation/trim_run.h"
#include "segmentation_steps/quick_planar_merge.h"
#include "segmentation_steps/steps.h"
#include "segments/patch_record.h"
#include "segments/patch_topology.h"
#include "system/environment.h"
#include "system/output.h"

// Everything that an operator keeps between calls. Options last until a setter changes them; the
// report and the estimate belong to runs.
struct VRKPolyCanonicDetectOper::State {
  SegmentationOptions options;
  SegmentationReport report;
  std::optional<double> estimatedSag;  // by the last run, until another one is set

  HRESULT Run(const VRKIPolySurface& surface, const VRKIPolySurfaceFacetIterator& facets,
              VRKPolyIntegerSetPartition& partition, VRKPolySegmentLayer* layer, bool merge);
};

VRKPolyCanonicDetectOper::VRKPolyCanonicDetectOper() : m_State(std::make_unique<State>()) {}
// Copies the whole state, so that the two operators share nothing and may be set and run apart.
VRKPolyCanonicDetectOper::VRKPolyCanonicDetectOper(const VRKPolyCanonicDetectOper& other)
    : m_State(std::make_unique<State>(*other.m_State)) {}
VRKPolyCanonicDetectOper& VRKPolyCanonicDetectOper::operator=(const VRKPolyCanonicDetectOper& other) {
  *m_State = *other.m_State;
  return *this;
}
// Defaulted here because State is a complete type only in this file, and deleting it needs that.
VRKPolyCanonicDetectOper::~VRKPolyCanonicDetectOper() = default;

// Like the switches below, this hands back what the flags answer, and takes effect with the next
// run.
int VRKPolyCanonicDetectOper::SetBands2Circles(int on) {
  return m_State->options._DetectFlags.SetBands2Circles(on);
}
int VRKPolyCanonicDetectOper::SetBands1Circle(int on) {
  return m_State->options._DetectFlags.SetBands1Circle(on);
}
int VRKPolyCanonicDetectOper::SetBandsUniform(int on) {
  return m_State->options._DetectFlags.SetBandsUniform(on);
}
int VRKPolyCanonicDetectOper::SetBandsRevol(int on) {
  return m_State->options._DetectFlags.SetBandsRevol(on);
}
int VRKPolyCanonicDetectOper::SetCylinderConeDetection(int on) {
  return m_State->options._DetectFlags.SetCylinderConeDetection(on);
}
int VRKPolyCanonicDetectOper::SetFilletDetection(int on) {
  return m_State->options._DetectFlags.SetFilletDetection(on);
}
int VRKPolyCanonicDetectOper::SetTorusDetection(int on) {
  return m_State->options._DetectFlags.SetTorusDetection(on);
}
int VRKPolyCanonicDetectOper::SetPlaneSurfDetection(int on) {
  return m_State->options._DetectFlags.SetPlaneSurfDetection(on);
}
int VRKPolyCanonicDetectOper::SetFreeSurfDetection(int on) {
  return m_State->options._DetectFlags.SetFreeSurfDetection(on);
}

int VRKPolyCanonicDetectOper::SetToleranceExact(float value) {
  return m_State->options._Tolerances.SetToleranceExact(value);
}
// An estimate of an earlier run would hide the new value from GetToleranceSag, so it is dropped
// first.
int VRKPolyCanonicDetectOper::SetToleranceSag(float value) {
  m_State->estimatedSag.reset();
  return m_State->options._Tolerances.SetToleranceSag(value);
}
int VRKPolyCanonicDetectOper::SetToleranceAlign(float value) {
  return m_State->options._Tolerances.SetToleranceAlign(value);
}
int VRKPolyCanonicDetectOper::SetToleranceAlignExact(float value) {
  return m_State->options._Tolerances.SetToleranceAlignExact(value);
}
int VRKPolyCanonicDetectOper::SetToleranceSNT(float value) {
  return m_State->options._Tolerances.SetToleranceSNT(value);
}
// Writes both values directly instead of through the two setters, and drops the estimate for the
// same reason as SetToleranceSag.
void VRKPolyCanonicDetectOper::SetDefaults(double exact, double sag) {
  m_State->estimatedSag.reset();
  m_State->options._Tolerances._Exact = exact;
  m_State->options._Tolerances._Sag = sag;
}
double VRKPolyCanonicDetectOper::GetToleranceSag() const {
  return m_State->estimatedSag.value_or(m_State->options._Tolerances._Sag);
}

// The sign is dropped: -5 is stored as 5, and GetFilletMaxRadius returns 5.
int VRKPolyCanonicDetectOper::SetFilletMaxRadius(float radius) {
  m_State->options._FilletMaxRadius = std::abs(radius);
  return 0;
}
int VRKPolyCanonicDetectOper::GetFilletMaxRadius(float& radius) const {
  radius = m_State->options._FilletMaxRadius;
  return 0;
}
int VRKPolyCanonicDetectOper::SetUseUVInterpolation(int on) {
  m_State->options._UseUVInterpolation = on != 0;
  return 0;
}
// Any value below kNbMergeStages also keeps a run off the coarse and the plain mesh, as these
// cannot stop after a given stage.
void VRKPolyCanonicDetectOper::SetStepMerge(int last) {
  m_State->options._StepMerge = last;
}
// Has an effect on Sag only in runs that merge; others use the stored value even when this is on.
void VRKPolyCanonicDetectOper::ForceComputeSag(bool on) {
  m_State->options._ForceComputeSag = on;
}
void VRKPolyCanonicDetectOper::SegmFreeSurf(bool on) {
  m_State->options._SegmFreeSurf = on;
}
// Also records that the caller has chosen, so that an explicit false can be told from a switch
// never touched.
void VRKPolyCanonicDetectOper::SetProcessingCoarseMesh(bool on) {
  m_State->options._CoarseMeshSet = true;
  m_State->options._ProcessingCoarseMesh = on;
}

void VRKPolyCanonicDetectOper::GetPartitionInfos(VRKRawCollint& counts, VRKRawCollint& sizes,
                                                 VRKRawColldouble& times, VRKRawColldouble& stats) const {
  counts = m_State->report._PartitionCounts;
  sizes = m_State->report._PartitionSizes;
  times = m_State->report._PartitionTimes;
  stats = m_State->report._PartitionStats;
}
void VRKPolyCanonicDetectOper::GetSmallAngleTriangles(VRKRawCollint& triangles) const {
  triangles = m_State->report._SmallAngleTriangles;
}
void VRKPolyCanonicDetectOper::Get_ZonesToDebug(VRKRawCollint& kinds) const {
  kinds = m_State->report._ZonesToDebug;
}

namespace {

// How many triangles of the surface these are; nothing when there is any other among them.
std::optional<int> CountFacets(const VRKIPolySurface& surface, const VRKIPolySurfaceFacetIterator& facets) {
  // Counts what the iterator yields, so a triangle that comes twice counts twice.
  int count = 0;
  for (const int facet : facets) {
    if (!surface.IsValidTriangle(facet)) return std::nullopt;
    ++count;
  }
  return count;
}

// Only a value that atoi reads as a number other than 0 switches off: "1" does, while "0", plain
// text or an unset variable do not.
bool IsSwitchedOff() {
  const char* value = VRKGetEnv("disable_JXM_temporarily");
  return value && std::atoi(value) != 0;
}

// Replaces these four tolerances whatever the caller gave, but leaves Exact as it is. It must be
// given the copy that belongs to the run, or the values would stay for later runs.
void SetTolerancesForPlanes(GivenTolerances& tolerances) {
  tolerances.SetOwnSag(0.1f);
  tolerances.SetToleranceAlign(0.5f);
  tolerances.SetToleranceAlignExact(0.01f);
  tolerances.SetToleranceSNT(0.1f);
}

// A closed surface that is one ball or ring needs no refinement.
bool IsOneClosedForm(const SegmentationRun& run) {
  // The count comes first: it is cheap, and patches[1], the first entry of a list that counts from
  // 1, exists only if it holds.
  const VRKRawCollint patches = run.segments.GetPartition().GetSubSets();
  if (patches.Size() != 1 || !VRKPolyMeshOpenOrCloseChecker::IsMeshClosed(run.mesh)) return false;
  const VRKPolyGeometric2DPatch& patch = *run.segments.GetPatch(patches[1]);
  return patch.IsTorus() || patch.IsSphere();
}

// Without a layer the loop ends at once, and ids without a patch are skipped. Refined forms are
// written only while _MergeSteps is still on, so clearing it earlier in the run also selects the
// simpler forms fitted by Exact.
void WriteForms(SegmentationRun& run) {
  for (int id = 1; run.layer && id <= run.segments.GetNbPatchs(); ++id)
    if (const VRKPolyGeometric2DPatch* patch = run.segments.GetPatch(id))
      run.layer->SetGeometricForm(id, run._MergeSteps ? GetRefinedFormOfPatch(*patch, run.lengths)
                                                      : GetFormOfPatch(*patch, run.tolerances._Exact));
}

}  // namespace

HRESULT VRKPolyCanonicDetectOper::State::Run(const VRKIPolySurface& surface,
                                             const VRKIPolySurfaceFacetIterator& facets,
                                             VRKPolyIntegerSetPartition& partition,
                                             VRKPolySegmentLayer* layer, bool merge) {
  const VRKechTimer total;
  // Emptied ahead of the checks, so that a run that fails does not show the findings of the one
  // before.
  report._ZonesToDebug.RemoveAll();
  report._SmallAngleTriangles.RemoveAll();
  std::ostream& out = VRKHVMOutput::GetOut();
  // The numbers of the triangles must run from 1 without gaps, since later steps index arrays by
  // them. With 10 triangles and a highest index of 12 the mesh is refused.
  if (surface.GetNbTriangles() != surface.GetMaxTriangleIndex()) {
    out << " Error dans le PolyMesh triangles Actives lors du Check voir WPF =========================== \n";
    return E_FAIL;
  }
  const std::optional<int> nbGiven = CountFacets(surface, facets);
  if (surface.GetNbTriangles() == 0 || !nbGiven) return E_FAIL;
  // Estimates and the tolerances for planes go into this copy, so the next run starts again from
  // what the caller set.
  SegmentationOptions ofRun = options;  // with the tolerances that this one chooses itself
  estimatedSag.reset();
  if (!options._ForceComputeSag) out << " @@@@@@@@@@@@@@@@@ La SAG est donnee \n";
  if (merge && options._ForceComputeSag) {
    ofRun._Tolerances.SetOwnSag(static_cast<float>(EstimateSag(surface)));
    estimatedSag = ofRun._Tolerances._Sag;
  }
  if (IsSwitchedOff()) {
    out << " ----- Jxm : Recherche que les Plans car XQ dans FreeSurf L a voir avec YRL  ----- \n";
    // Neither S_OK nor a failure code: SUCCEEDED accepts it, though the partition and the layer
    // have not been touched.
    return 1;
  }

  // Here the presence of the variable counts, not its value: even "0" turns it on.
  const bool planesOnly = VRKGetEnv("Dada2VUri_SegmInPlanes") != nullptr;
  if (planesOnly) SetTolerancesForPlanes(ofRun._Tolerances);
  // Both steps may return null, which means that the mesh before them is used. The results are
  // declared ahead of the run, so they outlive it.
  const VRKPolyPtr<VRKIPolySurface> turned = TurnAlike(surface);
  const VRKIPolySurface& alike = turned ? *turned : surface;
  const VRKPolyPtr<VRKIPolySurface> apart = SeparateTouchingBodies(alike);
  SegmentationRun run(apart ? *apart : alike, ofRun, report, partition, layer);
  run._PlanesOnly = planesOnly;
  run._MergeSteps = merge && !planesOnly;
  // Lets the steps segment another mesh with all merges. The nested operator has its own state, so
  // neither the options nor the report of this run change, and running out of memory there comes
  // back as E_FAIL. The report is handed over even when the run failed.
  run.runWithMerges = [](const VRKIPolySurface& part, const SegmentationOptions& partOptions,
                         SegmentationReport& partReport, VRKPolyIntegerSetPartition& patches,
                         VRKPolySegmentLayer& forms) {
    VRKPolyCanonicDetectOper nested;
    nested.m_State->options = partOptions;
    const HRESULT status = nested.Run(part, part.GetTriangleIterator(), patches, &forms, true);
    partReport = std::move(nested.m_State->report);
    return status;
  };

  const VRKechTimer seeding;
  // Patches start from the given triangles alone where no run on another mesh takes the place of this one.
  const bool isWhole = run._MergeSteps && nbGiven == surface.GetNbTriangles();
  // Runs on a coarse or plain mesh take the place of the merge stages, so they are tried only if
  // the caller wants all of these. SegmentBodies does not depend on it.
  const bool hasAllStages = options._StepMerge >= kNbMergeStages && !options.LeavesOutMerges();
  const bool hasForms = isWhole && SegmentBodies(run);
  // The order matters: the first that succeeds ends the search, and one that returns false must
  // leave the run untouched for the next or for seeding.
  const bool isDone =
      hasForms || (isWhole && hasAllStages && (SegmentOnCoarseMesh(run) || SegmentOnPlainMesh(run)));
  if (!isDone) SeedSegmentation(run, facets);
  const double seedingSeconds = seeding.GetCPU() / 1000;
  run._InitSegmentCPU = std::max(seedingSeconds, 20.0);
  // Has to come after isWhole is taken from _MergeSteps and before the merge stages and
  // WriteForms, which both read it.
  if (IsOneClosedForm(run) || options.LeavesOutMerges()) run._MergeSteps = false;
  // With planes only, _MergeSteps is off from the start, so the patches here always come from
  // seeding and this is their only merge.
  if (planesOnly) {
    InitAlloc(run);
    const VRKechTimer merging;
    QuickMergesPlanarPatchs(run);
    out << "PrintCPUBqv :MergesPlanarPatchs : " << merging.GetCPU() << "\n";
    out << "         After MergesPlanarPatchs : " << run.segments.GetNbPatchs()
        << "        NbPatchesOK = " << partition.GetSubSets().Size() << "\n";
  }
  if (run._MergeSteps && !isDone) RunMergeStages(run);
  // SegmentBodies has already dealt with the forms when it succeeds, so they are not written
  // again.
  if (!hasForms) {
    DropSectionsOffFillets(run);
    WriteForms(run);
  }
  PrintResults(run, seedingSeconds);
  out << "\n CPU TOTALE pour Segmentation = " << total.GetCPU() / 1000 << "\n\n";
  return S_OK;
}

HRESULT VRKPolyCanonicDetectOper::Run(const VRKIPolySurface& surface,
                                      const VRKIPolySurfaceFacetIterator& facets,
                                      VRKPolyIntegerSetPartition& partition, VRKPolySegmentLayer* layer,
                                      bool merge) {
  // Memory may run out halfway, so the partition is emptied rather than left partly filled. Other
  // exceptions pass through to the caller.
  try {
    return m_State->Run(surface, facets, partition, layer, merge);
  } catch (const std::bad_alloc&) {
    partition.Empty();
    return E_FAIL;
  }
}

HRESULT VRKPolyCanonicDetectOper::Run(const VRKIPolyCurve& curve, const VRKIPolyCurveVertexIterator& vertices,
                                      VRKPolyIntegerSetCover& cover, VRKPolySegmentLayer* layer) {
  // The arc search indexes an array of GetNbVertices() + 1 entries by these numbers. On a curve of
  // 10 vertices, 11 is refused before the cover is emptied.
  for (const int vertex : vertices)
    if (vertex > curve.GetNbVertices()) return E_FAIL;
  FindArcsOfCurve(curve, m_State->options, vertices, cover, layer);
  return S_OK;
}

// Works with the stored options and fills the same report as Run, but leaves the estimated Sag
// alone, so GetToleranceSag answers as before.
int VRKPolyCanonicDetectOper::RunTrimFillet(const VRKIPolySurface& surface,
                                            VRKPolyIntegerSetPartition& partition,
                                            VRKPolySegmentLayer& layer) {
  return TrimFillets(surface, m_State->options, m_State->report, partition, layer);
}
