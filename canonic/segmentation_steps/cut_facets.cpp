#include <unordered_map>

#include "kernels/exactness.h"
#include "kernels/facet_limits.h"
#include "mesh_tools/triangle_walk.h"
#include "segmentation_steps/steps.h"
#include "segments/patch_geometry.h"
#include "segments/patch_topology.h"

namespace {

// A patch that lost its cut facets has a form that leans to what it was given instead. So the form is fitted
// to the nearer half of its corners, until these lie on it, and then to all that do.
class FormOfWholeFacets {
 public:
  FormOfWholeFacets(std::vector<VRKMathPoint> corners, double rounding)
      : m_Corners(std::move(corners)), m_Rounding(rounding) {}

  std::optional<CanonicForm> Find(CanonicForm form) {
    constexpr int kMostRounds = 20;
    for (int round = 0; round < kMostRounds; ++round) {
      const std::size_t nbOn = Sort(form);
      if (nbOn == m_Corners.size()) return form;
      const bool isFound = 2 * nbOn >= m_Corners.size();
      const std::size_t count = isFound ? nbOn : m_Corners.size() / 2;
      const auto fit = FitAnew(form, std::span(m_Corners).first(count));
      if (!fit) return std::nullopt;
      form = *fit;
      if (isFound) return form;
    }
    return std::nullopt;
  }

 private:
  // The nearest corners first; gives how many lie on the form.
  std::size_t Sort(const CanonicForm& form) {
    const auto getDistance = [&](const VRKMathPoint& p) { return GetDistance(form, p); };
    std::ranges::stable_sort(m_Corners, {}, getDistance);
    return static_cast<std::size_t>(std::ranges::upper_bound(m_Corners, m_Rounding, {}, getDistance) -
                                    m_Corners.begin());
  }

  std::vector<VRKMathPoint> m_Corners;
  const double m_Rounding;
};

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

bool TakeCutFacets(SegmentationRun& run, int id, double coordinateError) {
  constexpr int kMostRounds = 10;
  bool hasTaken = false;
  for (int round = 0; round < kMostRounds; ++round) {
    VRKPolyGeometric2DPatch* patch = run.segments.GetPatch(id);
    if (!patch || !patch->IsCurved()) break;
    const VRKRawCollint own = patch->GetElements();
    const double rounding = std::max(coordinateError, kExact * EstimateDiagonalOfPatch(run, *patch));
    const auto form = FormOfWholeFacets(GetPositions(run.mesh, GetVerticesOfFacets(run.mesh, own)), rounding)
                          .Find(GetTrueForm(patch->_Form));
    if (!form) break;
    FacetLimits limits(run.mesh, *form, rounding);
    for (const int facet : own) limits.Learn(facet);
    const VRKRawCollint joining = FindFacetsBeside(run, *patch, limits);
    if (joining.Size() == 0) break;
    patch->_Form = *form;
    for (const int facet : joining) MoveFacetToPatch(run, facet, id);
    hasTaken = true;
  }
  return hasTaken;
}

}  // namespace

void JoinCutFacets(SegmentationRun& run) {
  if (run.lengths.noise > 0) return;
  std::vector<std::pair<double, int>> byArea;
  for (const int id : run.segments.GetPartition().GetSubSets())
    if (run.segments.GetPatch(id)->IsCurved()) byArea.emplace_back(-run.GetSums(id).area, id);
  std::ranges::sort(byArea);
  const double coordinateError = GetCoordinateError(run.mesh);
  bool hasTaken = false;
  for (const auto& [area, id] : byArea) hasTaken |= TakeCutFacets(run, id, coordinateError);
  if (!hasTaken) return;
  run.segments.RemoveMergedPatchs();
  AnalyseConnexity(run);  // what is left over may have fallen apart
}
