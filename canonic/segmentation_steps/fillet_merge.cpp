#include "VRKPolyP2D_RecognizeFilletV_2.h"
#include "fillet_sections/radius_filter.h"
#include "fillet_sections/section_chain.h"
#include "kernels/folded_angle.h"
#include "mesh/mesh_copy.h"
#include "segmentation_steps/steps.h"
#include "segments/patch_comparison.h"
#include "segments/patch_geometry.h"
#include "segments/patch_topology.h"

namespace {

struct Fillet {
  double radius = 0;
  bool isClosed = false;  // makes a full turn round its spine
  std::vector<SectionOnVertex> sections;
};

double GetMeanSize(const SegmentationRun& run, const VRKRawCollint& facets) {
  double sum = 0;
  for (const int facet : facets) sum += std::sqrt(run._FacetMedians[facet]);
  return sum / facets.Size();
}

// Brings the sections into their order along the spine; false when that fails.
bool OrderSections(const SegmentationRun& run, const VRKRawCollint& facets, Fillet& fillet) {
  const VRKPolyPtr<VRKIPolyMesh> mesh = VRKPolyMeshCopyOper().Run(run.mesh, facets);
  if (!mesh) return false;
  std::unique_ptr<VRKPolyTriangleTree> tree;
  return ComputeFilletSectionChain(mesh.get(), {mesh.get(), run.options._UseUVInterpolation},
                                   GetMeanSize(run, facets), fillet.isClosed, tree, fillet.sections) == 0;
}

// The fillet that two patches form together, if they do. When the triangles that do not fit are as many as
// those of the second patch, it is taken not to belong to it.
std::optional<Fillet> IsKTWFillet(const SegmentationRun& run, const VRKPolyGeometric2DPatch& first,
                                  const VRKPolyGeometric2DPatch& second) {
  VRKRawCollint facets = first.GetElements();
  facets.Append(second.GetElements());
  VRKPolyP2D_RecognizeFilletV_2 recogniser(&run.mesh,
                                           {&*facets.begin(), static_cast<std::size_t>(facets.Size())});
  recogniser.SetReturnPointSection();
  VRKPolyGeometricForm form;
  VRKRawCollint misfits;
  Fillet fillet;
  double angle = 0;
  if (recogniser.Run() < 0 || recogniser.GetInfoFillet(form, misfits) < 0 ||
      misfits.Size() == second.GetNbElements() || !form.GetFilletParameters(fillet.radius) ||
      run.options.IsTooWideForFillets(fillet.radius) || recogniser.GetAngleFillet(angle) < 0)
    return std::nullopt;
  fillet.isClosed = std::abs(angle * VRKRadianToDegree - 360) < 1;
  if (angle >= kFullyRounded && !fillet.isClosed) return std::nullopt;
  std::span<const SectionOnVertex> sections;
  if (recogniser.GetPtrStructureSection(sections) >= 0)
    fillet.sections.assign(sections.begin(), sections.end());
  if (!OrderSections(run, facets, fillet)) fillet.sections.clear();
  return fillet;
}

int JoinAsFillet(SegmentationRun& run, int first, int second, Fillet fillet) {
  VRKPolyFilletPatch& patch = run.segments.AddFilletPatch();
  patch._Radius = fillet.radius;
  patch.SetSections(fillet.isClosed, std::move(fillet.sections));
  run.segments.AbsorbPatch(patch.GetId(), first);
  run.segments.AbsorbPatch(patch.GetId(), second);
  return patch.GetId();
}

// The patch as a cylinder. A cone that is nearly one counts.
std::optional<CylinderValues> GetTube(const SegmentationRun& run, const VRKPolyGeometric2DPatch& patch) {
  const double leastTaper =
      run.lengths.Widen(std::min(GetLargestRadius(patch._Form) / 100, 0.05 * run.lengths.unit));
  const CanonicForm form = GetTrueForm(patch._Form, {.leastTaper = leastTaper});
  const auto* cylinder = std::get_if<CylinderValues>(&form);
  return cylinder ? std::optional(*cylinder) : std::nullopt;
}

// Faces with a form of their own stay what they are: planes, tori, cones, and cylinders longer than their
// radius. Short cylinders may be pieces of a bent tube.
bool MayBelongToFillet(const SegmentationRun& run, const VRKPolyGeometric2DPatch& patch) {
  if (patch.IsFreeSurf() || patch.IsFillet()) return true;
  const auto tube = GetTube(run, patch);
  if (!tube) return false;
  const std::vector<VRKMathPoint> points =
      GetPositions(run.mesh, GetVerticesOfFacets(run.mesh, patch.GetElements()));
  double low = VRKMathInfinite, high = -VRKMathInfinite;
  for (const VRKMathPoint& p : points) {
    const double height = Dot(p - points[0], tube->axis);
    low = std::min(low, height);
    high = std::max(high, height);
  }
  return high - low <= tube->radius;
}

// Both continue one bent tube. Tubes in line are steps of a bore.
bool ArePiecesOfBend(const CylinderValues& a, const CylinderValues& b) {
  constexpr double kLeastBend = 0.2, kMostBend = 30, kSameRadius = 1.1;
  const double bend = FoldedAngle(a.axis, b.axis);
  return bend >= kLeastBend && bend <= kMostBend && GetSizeRatio(a.radius, b.radius) <= kSameRadius;
}

// Two short tubes in a row of three or more become a fillet when it closes round them.
void PairTubes(SegmentationRun& run) {
  constexpr double kSimilar = 2;
  for (const int id : run.segments.GetPartition().GetSubSets()) {
    const VRKPolyGeometric2DPatch* patch = run.segments.GetPatch(id);
    const auto tube = patch ? GetTube(run, *patch) : std::nullopt;
    if (!tube || !MayBelongToFillet(run, *patch)) continue;
    VRKRawCollint candidates;
    for (const int next : run.segments.GetPatchNeighbors(id)) {
      const VRKPolyGeometric2DPatch& other = *run.segments.GetPatch(next);
      const auto otherTube = GetTube(run, other);
      if (otherTube && ArePiecesOfBend(*tube, *otherTube) && MayBelongToFillet(run, other) &&
          GetMedianRatio(run, *patch, other) <= kSimilar)
        candidates.Append(next);
    }
    if (candidates.Size() < 2) continue;
    for (const int next : candidates)
      if (auto fillet = IsKTWFillet(run, *patch, *run.segments.GetPatch(next)); fillet && fillet->isClosed) {
        JoinAsFillet(run, id, next, std::move(*fillet));
        break;
      }
  }
}

// Takes in the first neighbour that continues it with the same radius. Gives the new patch, 0 for none.
int GrowFillet(SegmentationRun& run, const VRKPolyFilletPatch& patch) {
  constexpr double kSmooth = 60, kSameRadius = 0.1;  // degrees; of the radius
  const double area = EstimateAreaOfPatch(run, patch);
  for (const int next : run.segments.GetPatchNeighbors(patch.GetId())) {
    const VRKPolyGeometric2DPatch& other = *run.segments.GetPatch(next);
    if (!MayBelongToFillet(run, other) || EstimateAreaOfPatch(run, other) > area ||
        !ComparePatches(run, patch, other) || !AreSmoothlyJoined(run, patch.GetId(), next, kSmooth))
      continue;
    auto fillet = IsKTWFillet(run, patch, other);
    if (fillet && std::abs(fillet->radius - patch._Radius) <= kSameRadius * patch._Radius)
      return JoinAsFillet(run, patch.GetId(), next, std::move(*fillet));
  }
  return 0;
}

void GrowFillets(SegmentationRun& run) {
  for (VRKRawCollint work = run.segments.GetPartition().GetSubSets(), next; work.Size() > 0;
       work = std::exchange(next, {}))
    for (const int id : work)
      if (const auto* patch = run.segments.GetPatchAs<VRKPolyFilletPatch>(id))
        if (const int grown = GrowFillet(run, *patch)) next.Append(grown);
}

}  // namespace

void MergeFilletStep(SegmentationRun& run) {
  PairTubes(run);
  GrowFillets(run);
}

void DropSectionsOffFillets(SegmentationRun& run) {
  constexpr double kOffFillet = 1.1;  // of its radius, between a section's centre and the surface
  for (const int id : run.segments.GetPartition().GetSubSets()) {
    auto* fillet = run.segments.GetPatchAs<VRKPolyFilletPatch>(id);
    if (!fillet || fillet->_Sections.empty()) continue;
    const VRKRawCollint facets = fillet->GetElements();
    const VRKPolyTriangleTree surface(run.mesh, {&*facets.begin(), static_cast<std::size_t>(facets.Size())});
    std::erase_if(fillet->_Sections, [&](const SectionOnVertex& section) {
      return surface.GetClosest(section._Center).distance > kOffFillet * section._Radius;
    });
  }
}
