#include "kernels/folded_angle.h"
#include "kernels/median.h"
#include "segmentation_steps/steps.h"
#include "segments/patch_geometry.h"
#include "segments/patch_topology.h"
#include "segments/surface_on_form.h"

namespace {

// Degrees by which the surface turns at most across most of the common border, as needles in it may point
// anywhere. Infinite where the patches do not touch.
double GetTurnBetween(const SegmentationRun& run, int strip, int next) {
  std::vector<double> turns;
  for (const auto& [ofStrip, ofNext] : ComputeNeighboorOfTwoPatchs(run, strip, next))
    turns.push_back(FoldedAngle(run._FacetNormals[ofStrip], run._FacetNormals[ofNext]));
  return turns.empty() ? VRKMathInfinite : GetMedian(std::move(turns));
}

// A patch that may take triangles of a strip, and how far off its form they may lie. The middles too: the
// corners of a flat cut into a shaft lie on the shaft.
struct Taker {
  const VRKPolyGeometric2DPatch* patch;
  FacetDistance most;
  double room;  // it takes less than its own area: a small patch beside a large one is the strip itself
};

// Rounds beside the strip, the largest first, on whose forms it has to lie about as closely as their own
// triangles.
std::vector<Taker> FindTakers(const SegmentationRun& run, const VRKPolyGeometric2DPatch& strip,
                              std::span<const FacetDistance> largest) {
  // Degrees. A quarter round of three strips turns by 30 from one to the next; there their corners must tell.
  constexpr double kSmooth = 30, kCoarse = 60;
  constexpr double kAsDeep = 1.5;  // times
  const double close = run.lengths.GetCloseFit();
  std::vector<Taker> takers;
  for (const int next : run.segments.GetPatchNeighbors(strip.GetId())) {
    const VRKPolyGeometric2DPatch& other = *run.segments.GetPatch(next);
    if (!other.IsCurved()) continue;
    const double turn = GetTurnBetween(run, strip.GetId(), next);
    if (turn >= kCoarse) continue;
    const auto& [ofVertices, ofCentre] = largest[next];
    takers.push_back({&other,
                      {turn < kSmooth ? std::max(close, ofVertices) : close, kAsDeep * ofCentre},
                      EstimateAreaOfPatch(run, other)});
  }
  std::ranges::stable_sort(takers, std::greater(), &Taker::room);
  return takers;
}

}  // namespace

// A strip may run along several rounds, as a flat row of facets does along a bent rod: each takes its part.
void ReturnStripsToForms(SegmentationRun& run) {
  const std::vector<FacetDistance> largest = GetLargestDistancesOfCurved(run);
  for (const int id : run.segments.GetPartition().GetSubSets()) {
    const VRKPolyGeometric2DPatch& strip = *run.segments.GetPatch(id);
    std::vector<Taker> takers = FindTakers(run, strip, largest);
    std::vector<std::pair<int, int>> moves;  // triangle, patch
    const VRKRawCollint facets = strip.GetElements();
    for (const int facet : facets) {
      const auto taker = std::ranges::find_if(takers, [&](const Taker& t) {
        return GetDistances(run.data, facet, t.patch->_Form).IsWithin(t.most);
      });
      if (taker == takers.end()) break;
      taker->room -= run._FacetAreas[facet];
      if (taker->room <= 0) break;
      moves.emplace_back(facet, taker->patch->GetId());
    }
    if (static_cast<int>(moves.size()) < facets.Size()) continue;
    for (const auto& [facet, patch] : moves) MoveFacetToPatch(run, facet, patch);
    run.segments.RemovePatch(id);
  }
}
