#include <unordered_map>

#include "kernels/form_judge.h"
#include "mesh_tools/triangle_walk.h"
#include "part_surface/exactness.h"
#include "part_surface/facet_limits.h"
#include "part_surface/whole_facet_fit.h"
#include "segmentation_steps/steps.h"
#include "segments/patch_geometry.h"
#include "segments/patch_topology.h"

namespace {

// Facets beside the patch, from the nearest on: single ones of free surfaces, other patches whole.
VRKRawCollint FindFacetsBeside(const SegmentationRun& run, const VRKPolyGeometric2DPatch& patch,
                               const FacetLimits& limits) {
  std::unordered_map<int, bool> isWhole;  // by patch
  const auto mayJoin = [&](int facet) {
    const int id = run.segments.GetElementPatch(facet);
    const VRKPolyGeometric2DPatch* other = run.segments.GetPatch(id);
    if (!other || other == &patch || !limits.Allow(facet)) return false;
    if (other->IsFreeSurf()) return true;
    const auto [place, isNew] = isWhole.try_emplace(id);
    if (isNew)
      place->second = std::ranges::all_of(other->GetElements(), [&](int t) { return limits.Allow(t); });
    return place->second;
  };
  const VRKRawCollint own = patch.GetElements();
  VRKRawCollint found = VRKWalkTriangles(run.mesh, own, mayJoin), joining;
  for (int i = own.Size() + 1; i <= found.Size(); ++i) joining.Append(found[i]);
  return joining;
}

// The nearer half of the corners may all stand on one edge, and the form through these has nothing to do with
// the others.
bool IsFarOff(const CanonicForm& form, const CanonicForm& former, std::span<const VRKMathPoint> corners) {
  constexpr double kMuchFarther = 4;  // times
  return std::sqrt(GetMeanSquare(form, corners)) > kMuchFarther * std::sqrt(GetMeanSquare(former, corners));
}

bool TakeCutFacets(SegmentationRun& run, int id) {
  constexpr int kMostRounds = 10;
  bool hasTaken = false;
  for (int round = 0; round < kMostRounds; ++round) {
    VRKPolyGeometric2DPatch* patch = run.segments.GetPatch(id);
    if (!patch || !patch->IsCurved()) break;
    const VRKRawCollint own = patch->GetElements();
    const std::vector<VRKMathPoint> corners = GetPositions(run.mesh, GetVerticesOfFacets(run.mesh, own));
    const double rounding = run.GetRounding(own);
    const auto form = FitToWholeFacets(GetTrueForm(patch->_Form), corners, rounding, FitAnew);
    if (!form || IsFarOff(*form, patch->_Form, corners)) break;
    FacetLimits limits(run.mesh, *form, rounding);
    for (const int facet : own) limits.Learn(facet);
    const VRKRawCollint joining = FindFacetsBeside(run, *patch, limits);
    // Also where none is left to join: cut ones that were there before have bent the patch's own form.
    if (joining.Size() > 0 || corners.size() >= 2 * kEnoughVertices) patch->_Form = *form;
    if (joining.Size() == 0) break;
    for (const int facet : joining) MoveFacetToPatch(run, facet, id);
    hasTaken = true;
  }
  return hasTaken;
}

}  // namespace

void JoinCutFacets(SegmentationRun& run) {
  std::vector<std::pair<double, int>> byArea;
  for (const int id : run.segments.GetPartition().GetSubSets())
    if (run.segments.GetPatch(id)->IsCurved()) byArea.emplace_back(-run.GetSums(id).area, id);
  std::ranges::sort(byArea);
  bool hasTaken = false;
  for (const auto& [area, id] : byArea) hasTaken |= TakeCutFacets(run, id);
  if (!hasTaken) return;
  run.segments.RemoveMergedPatchs();
  AnalyseConnexity(run);  // what is left over may have fallen apart
}
