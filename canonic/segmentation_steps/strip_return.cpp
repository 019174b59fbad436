#include <unordered_map>

#include "kernels/folded_angle.h"
#include "kernels/median.h"
#include "segmentation_steps/steps.h"
#include "segments/patch_geometry.h"
#include "segments/patch_topology.h"
#include "segments/surface_on_form.h"

namespace {

// The largest distances of patches' own triangles from their forms, before they take in others: a large patch
// has many strips beside it.
class OwnDistances {
 public:
  explicit OwnDistances(const SegmentationRun& run) : m_Run(run) {}

  const FacetDistance& Get(const VRKPolyGeometric2DPatch& patch) {
    const auto [known, isNew] = m_Known.try_emplace(patch.GetId());
    if (isNew) known->second = Measure(patch);
    return known->second;
  }

 private:
  FacetDistance Measure(const VRKPolyGeometric2DPatch& patch) const {
    const FacetDistance largest = GetLargestDistances(m_Run, patch);
    return {std::max(m_Run.lengths.GetCloseFit(), largest.ofVertices), largest.ofCentre};
  }

  const SegmentationRun& m_Run;
  std::unordered_map<int, FacetDistance> m_Known;  // by patch
};

// Whether triangles lie on the form of a patch about as closely as its own do.
class FormOfNeighbour {
 public:
  FormOfNeighbour(const SegmentationRun& run, const VRKPolyGeometric2DPatch& patch,
                  const FacetDistance& largest)
      : m_Run(run), m_Patch(patch), m_Largest(largest) {}

  int GetId() const { return m_Patch.GetId(); }
  // The middle too: the corners of a flat cut into a shaft lie on the shaft.
  bool Takes(int facet) const {
    constexpr double kAsDeep = 1.5;
    const auto distance = DistanceFacetToPatch(m_Run, facet, m_Patch);
    return distance->ofVertices <= m_Largest.ofVertices && distance->ofCentre <= kAsDeep * m_Largest.ofCentre;
  }

 private:
  const SegmentationRun& m_Run;
  const VRKPolyGeometric2DPatch& m_Patch;
  FacetDistance m_Largest;
};

// Degrees by which the surface turns at most across most of the common border, as needles in it may point
// anywhere. Infinite where the patches do not touch.
double GetTurnBetween(const SegmentationRun& run, int strip, int next) {
  std::vector<double> turns;
  for (const auto& [ofStrip, ofNext] : ComputeNeighboorOfTwoPatchs(run, strip, next))
    turns.push_back(FoldedAngle(run._FacetNormals[ofStrip], run._FacetNormals[ofNext]));
  return turns.empty() ? VRKMathInfinite : GetMedian(std::move(turns));
}

}  // namespace

void ReturnStripsToForms(SegmentationRun& run) {
  // Degrees. A quarter round of three strips turns by 30 from one to the next; there their corners must tell.
  constexpr double kSmooth = 30, kCoarse = 60;
  OwnDistances distances(run);
  for (const int id : run.segments.GetPartition().GetSubSets()) {
    const VRKPolyGeometric2DPatch& strip = *run.segments.GetPatch(id);
    const double area = EstimateAreaOfPatch(run, strip);
    std::vector<FormOfNeighbour> forms;
    for (const int next : run.segments.GetPatchNeighbors(id)) {
      const VRKPolyGeometric2DPatch& other = *run.segments.GetPatch(next);
      if (!other.IsCurved() || EstimateAreaOfPatch(run, other) <= area) continue;
      const double turn = GetTurnBetween(run, id, next);
      if (turn >= kCoarse) continue;
      FacetDistance most = distances.Get(other);
      if (turn >= kSmooth) most.ofVertices = run.lengths.GetCloseFit();
      forms.emplace_back(run, other, most);
    }
    std::vector<std::pair<int, int>> moves;  // triangle, patch
    const VRKRawCollint facets = strip.GetElements();
    for (const int facet : facets) {
      const auto form =
          std::find_if(forms.begin(), forms.end(), [&](const FormOfNeighbour& f) { return f.Takes(facet); });
      if (form == forms.end()) break;
      moves.emplace_back(facet, form->GetId());
    }
    if (static_cast<int>(moves.size()) < facets.Size()) continue;
    for (const auto& [facet, patch] : moves) MoveFacetToPatch(run, facet, patch);
    run.segments.RemovePatch(id);
  }
}
