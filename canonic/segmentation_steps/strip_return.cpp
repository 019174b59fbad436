#include "kernels/folded_angle.h"
#include "kernels/median.h"
#include "segmentation_steps/steps.h"
#include "segments/patch_geometry.h"
#include "segments/patch_topology.h"
#include "segments/surface_on_form.h"

namespace {

// A patch that may take a strip's triangles, and how far off its form these may lie.
struct Taker {
  const VRKPolyGeometric2DPatch& patch;
  FacetDistance most;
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
  constexpr double kAsDeep = 1.5;  // times; the corners of a flat cut into a shaft lie on the shaft
  const double close = run.lengths.GetCloseFit();
  const std::vector<FacetDistance> largest = GetLargestDistancesOfCurved(run);
  for (const int id : run.segments.GetPartition().GetSubSets()) {
    const VRKPolyGeometric2DPatch& strip = *run.segments.GetPatch(id);
    const double area = EstimateAreaOfPatch(run, strip);
    std::vector<Taker> takers;
    for (const int next : run.segments.GetPatchNeighbors(id)) {
      const VRKPolyGeometric2DPatch& other = *run.segments.GetPatch(next);
      if (!other.IsCurved() || EstimateAreaOfPatch(run, other) <= area) continue;
      const double turn = GetTurnBetween(run, id, next);
      if (turn >= kCoarse) continue;
      const auto& [ofVertices, ofCentre] = largest[next];
      takers.push_back({other, {turn < kSmooth ? std::max(close, ofVertices) : close, kAsDeep * ofCentre}});
    }
    std::vector<std::pair<int, int>> moves;  // triangle, patch
    const VRKRawCollint facets = strip.GetElements();
    for (const int facet : facets) {
      const auto taker = std::ranges::find_if(takers, [&](const Taker& t) {
        return GetDistances(run.data, facet, t.patch._Form).IsWithin(t.most);
      });
      if (taker == takers.end()) break;
      moves.emplace_back(facet, taker->patch.GetId());
    }
    if (static_cast<int>(moves.size()) < facets.Size()) continue;
    for (const auto& [facet, patch] : moves) MoveFacetToPatch(run, facet, patch);
    run.segments.RemovePatch(id);
  }
}
