#include "kernels/folded_angle.h"
#include "mesh/facet_geometry.h"
#include "mesh_tools/triangle_walk.h"
#include "segmentation_steps/cleaning.h"
#include "segmentation_steps/steps.h"
#include "segments/patch_comparison.h"
#include "segments/patch_geometry.h"
#include "segments/patch_topology.h"
#include "segments/surface_on_form.h"
#include "system/output.h"

namespace {

constexpr int kTiny = 4;       // patches of fewer triangles are tiny
constexpr double kAlike = 10;  // likeness of sizes

// A torus that is neither a ring nor a sphere is no form yet.
bool IsForm(const VRKPolyGeometric2DPatch& patch) {
  const CanonicForm form = GetTrueForm(patch._Form);
  const auto* torus = std::get_if<TorusValues>(&form);
  return !IsNothing(form) && (!torus || torus->HasHole());
}

// A cylinder loses the triangles that face along its axis, and both parts are recognised anew.
void CutEndsOfCylinder(SegmentationRun& run, const VRKPolyBandPatch& cylinder) {
  constexpr double kFacing = 60;  // degrees between normal and axis
  constexpr int kFew = 8;
  constexpr double kSlivers = 0.01;  // of the area: on a noisy cylinder they face anywhere
  VRKRawCollint ends;
  for (const int facet : cylinder.GetElements())
    if (FoldedAngle(run._FacetNormals[facet], GetAxis(cylinder._Form)) < kFacing) ends.Append(facet);
  if (ends.Size() <= kFew || cylinder.GetNbElements() - ends.Size() <= kFew ||
      GetArea(run, ends) < kSlivers * EstimateAreaOfPatch(run, cylinder))
    return;

  const int surface = run.segments.AddFreeSurfPatch().GetId();
  for (const int facet : ends) MoveFacetToPatch(run, facet, surface);
  const int side = DetectOneForm(run, cylinder.GetId(), kAllButFillets, true);
  for (const int piece : AnalyseConnexityOfPatch(run, surface, false))
    if (run.segments.GetPatch(piece)->GetNbElements() <= kFew)
      run.segments.AbsorbPatch(side, piece);
    else
      DetectOneForm(run, piece, kAllButFillets, false);
}

// Takes over triangles of tiny neighbours: a form those that lie on it, another patch those of its size.
class TinyPatchAbsorber {
 public:
  TinyPatchAbsorber(SegmentationRun& run, int id)
      : m_Run(run), m_Id(id), m_Patch(*run.segments.GetPatch(id)), m_IsForm(IsForm(m_Patch)) {}

  bool Absorb() {  // true when it took a triangle
    VRKRawCollint candidates;
    for (const int next : m_Run.segments.GetPatchNeighbors(m_Id))
      if (IsCandidate(*m_Run.segments.GetPatch(next))) candidates.Append(next);
    if (candidates.Size() == 0) return false;
    const double flat = m_Run.lengths.Get(0.01);
    m_Spread = m_IsForm ? GetSpread(m_Run, m_Patch) : flat;
    if (m_Patch.IsFlat()) m_Spread = std::min(m_Spread, flat);
    m_Sizes = SizeStatistics(m_Run, m_Patch.GetElements());
    bool hasTaken = false;
    for (const int next : candidates) {
      const VRKPolyGeometric2DPatch& other = *m_Run.segments.GetPatch(next);
      VRKRawCollint taken;
      for (const int facet : other.GetElements())
        if (Accepts(facet, other)) taken.Append(facet);
      for (const int facet : taken) MoveFacetToPatch(m_Run, facet, m_Id);
      if (other.GetNbElements() == 0) m_Run.segments.RemovePatch(next);
      hasTaken |= taken.Size() > 0;
    }
    return hasTaken;
  }

 private:
  bool IsCandidate(const VRKPolyGeometric2DPatch& other) const {
    if (other.GetNbElements() >= kTiny) return false;
    const VRKRawCollint facets = other.GetElements();
    if (std::any_of(facets.begin(), facets.end(),
                    [&](int facet) { return m_Run._ExtractedPlaneFacets.Find(facet) != nullptr; }))
      return false;
    const double anyAngle = 180, smooth = m_IsForm ? 45 : 30;
    return AreSmoothlyJoined(m_Run, m_Id, other.GetId(), other.IsCurved() ? anyAngle : smooth);
  }
  bool Accepts(int facet, const VRKPolyGeometric2DPatch& owner) const {
    if (!m_IsForm) {
      const Likeness likeness = m_Sizes.Compare(m_Run, facet);
      return owner.IsCurved() || std::min(likeness.ofMedians, likeness.ofAreas) > kAlike;
    }
    const auto distance = DistanceFacetToPatch(m_Run, facet, m_Patch);
    if (!distance) return true;
    if (distance->ofVertices > distance->ofCentre) {
      const auto own = DistanceFacetToPatch(m_Run, facet, owner);
      if (own && own->ofVertices < distance->ofVertices) return false;
    }
    return std::max(distance->ofVertices, distance->ofCentre) < m_Spread + 0.001 * m_Run.lengths.unit;
  }

  SegmentationRun& m_Run;
  const int m_Id;
  const VRKPolyGeometric2DPatch& m_Patch;
  const bool m_IsForm;
  double m_Spread = 0;
  SizeStatistics m_Sizes;
};

}  // namespace

void AbsorbTinyPatches(SegmentationRun& run) {
  for (VRKRawCollint work = run.segments.GetPartition().GetSubSets(), next; work.Size() > 0;
       work = std::exchange(next, {}))
    for (const int id : work) {
      const VRKPolyGeometric2DPatch* patch = run.segments.GetPatch(id);
      if (patch && patch->GetNbElements() >= kTiny && TinyPatchAbsorber(run, id).Absorb()) next.Append(id);
    }
}

namespace {

// A free surface takes in a flat neighbour that goes on smoothly with triangles of one size. A tiny one
// beside a much larger surface need not be alike.
bool TakesFlatNeighbour(const SegmentationRun& run, const VRKPolyGeometric2DPatch& surface,
                        const VRKPolyGeometric2DPatch& other) {
  constexpr double kSmooth = 15, kMostArea = 5, kNegligible = 100;  // degrees; ratios
  if (!(other.IsFlat() || other.IsFreeSurf()) ||
      !AreSmoothlyJoined(run, surface.GetId(), other.GetId(), kSmooth))
    return false;
  const double area = EstimateAreaOfPatch(run, surface), otherArea = EstimateAreaOfPatch(run, other);
  if (otherArea > kMostArea * area) return false;
  if (other.GetNbElements() < kTiny && area > kNegligible * otherArea) return true;
  VRKRawCollint facing;
  for (const FacingFacets& pair : ComputeNeighboorOfTwoPatchs(run, surface.GetId(), other.GetId()))
    facing.Append(pair.ofP);
  const SizeStatistics sizes(run, facing);
  const VRKRawCollint facets = other.GetElements();
  return std::all_of(facets.begin(), facets.end(), [&](int facet) {
    const Likeness likeness = sizes.Compare(run, facet);
    return std::min(likeness.ofMedians, likeness.ofAreas) > kAlike;
  });
}

void GrowFreeSurfaces(SegmentationRun& run) {
  for (bool hasGrown = true; hasGrown;) {
    hasGrown = false;
    for (const int id : run.segments.GetPartition().GetSubSets()) {
      const VRKPolyGeometric2DPatch* surface = run.segments.GetPatchAs<VRKPolyFreeSurfPatch>(id);
      if (!surface || surface->GetNbElements() == 0) continue;
      for (const int next : run.segments.GetPatchNeighbors(id))
        if (TakesFlatNeighbour(run, *surface, *run.segments.GetPatch(next))) {
          run.segments.AbsorbPatch(id, next);
          hasGrown = true;
        }
    }
  }
}

bool IsNeedle(const std::array<double, 3>& angles) {  // degrees
  return std::all_of(angles.begin(), angles.end(),
                     [](double angle) { return std::min(angle, 180 - angle) < 0.01; });
}

// The greater part of its sides borders the patch.
bool LiesOnBorder(const SegmentationRun& run, int facet, int patch) {
  const std::array<VRKMathPoint, 3> points = run.mesh.GetTrianglePositions(facet);
  double onBorder = 0, inside = 0;
  for (int k = 0; k < 3; ++k) {
    const VRKTrianglesBeside across(run.mesh, facet, k);
    const bool isInside =
        std::ranges::any_of(across, [&](int next) { return run.segments.GetElementPatch(next) == patch; });
    (isInside ? inside : onBorder) += points[k].DistanceTo(points[(k + 1) % 3]);
  }
  return onBorder > inside;
}

// Needles have no normal to speak of: along the border of a plane they belong to no patch.
void RemoveNeedles(SegmentationRun& run) {
  for (const int id : run.segments.GetPartition().GetSubSets()) {
    if (!run.segments.GetPatch(id)->IsFlat()) continue;
    VRKRawCollint needles;
    for (const int facet : run.segments.GetPatch(id)->GetElements()) {
      const std::array<VRKMathPoint, 3> points = run.mesh.GetTrianglePositions(facet);
      std::array<double, 3> angles;
      for (int k = 0; k < 3; ++k) angles[k] = VRKFacetAngle(points, k) * VRKRadianToDegree;
      if (!IsNeedle(angles) || !LiesOnBorder(run, facet, id)) continue;
      needles.Append(facet);
      VRKHVMOutput::GetOut() << "Suppression de triangles fins : " << std::min(angles[0], 180 - angles[0])
                             << "    " << std::min(angles[1], 180 - angles[1]) << "    "
                             << std::min(angles[2], 180 - angles[2]) << "\n";
    }
    for (const int facet : needles) run.segments.RemoveElementFromPatch(facet, id);
    run.report._SmallAngleTriangles.Append(needles);
  }
}

}  // namespace

void PatchsCleaner(SegmentationRun& run) {
  for (const int id : run.segments.GetPartition().GetSubSets())
    if (const auto* cylinder = run.segments.GetPatchOn<CylinderValues>(id)) CutEndsOfCylinder(run, *cylinder);
  AbsorbTinyPatches(run);
  SplitAndRecognize(run, false);
  GrowFreeSurfaces(run);
  AnalyseConnexity(run);
  RemoveNeedles(run);
  UpdateParametersOfPatches(run);
}
