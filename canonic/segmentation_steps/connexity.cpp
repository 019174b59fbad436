#include "segmentation_steps/steps.h"
#include "segments/patch_topology.h"

namespace {

// Walks from the triangle to those that may be entered, which includes the start.
template <class MayEnter>
VRKRawCollint Walk(const SegmentationRun& run, int facet, MayEnter&& mayEnter) {
  VRKRawCollint found{facet};
  VRKMapOfIntToInt isMet;
  isMet.Insert(facet, 1);
  for (int i = 1; i <= found.Size(); ++i)
    for (const int neighbour : run.mesh.GetTriangleNeighbors(found[i]))
      if (neighbour != 0 && mayEnter(neighbour) && isMet.Insert(neighbour, 1)) found.Append(neighbour);
  return found;
}

}  // namespace

VRKRawCollint ConnexePropagateFacet(const SegmentationRun& run, int facet) {
  const int owner = run.segments.GetElementPatch(facet);
  if (owner == 0) return {};
  return Walk(run, facet, [&](int neighbour) { return run.segments.GetElementPatch(neighbour) == owner; });
}

VRKRawCollint ConnexeExpandFacet(const SegmentationRun& run, int facet, const VRKRawCollint& barrier) {
  VRKMapOfIntToInt isBarrier;
  for (const int blocked : barrier) isBarrier.Insert(blocked, 1);
  const int owner = run.segments.GetElementPatch(facet);
  return Walk(run, facet, [&](int neighbour) {
    return run.segments.GetElementPatch(neighbour) == owner && !isBarrier.Find(neighbour);
  });
}

std::vector<VRKRawCollint> GetPieces(const SegmentationRun& run, const VRKRawCollint& facets) {
  std::vector<VRKRawCollint> pieces;
  VRKMapOfIntToInt isMet(facets.Size());
  for (const int facet : facets) {
    if (isMet.Find(facet)) continue;
    pieces.push_back(ConnexePropagateFacet(run, facet));
    for (const int met : pieces.back()) isMet.Insert(met, 1);
  }
  return pieces;
}

VRKRawCollint AnalyseConnexityOfPatch(SegmentationRun& run, int id, bool keepForm) {
  const VRKPolyGeometric2DPatch* patch = run.segments.GetPatch(id);
  if (!patch || patch->GetNbElements() == 0) return {};
  const std::vector<VRKRawCollint> pieces = GetPieces(run, patch->GetElements());
  if (pieces.size() == 1) return {};
  const auto largest = std::max_element(pieces.begin(), pieces.end(),
                                        [](const auto& a, const auto& b) { return a.Size() < b.Size(); });

  VRKRawCollint patches;
  for (const VRKRawCollint& piece : pieces) {
    if (keepForm && &piece == &*largest) continue;
    const int added = run.segments.AddFreeSurfPatch().GetId();
    for (const int facet : piece) MoveFacetToPatch(run, facet, added);
    patches.Append(added);
  }
  if (keepForm)
    patches.Append(id);
  else
    run.segments.RemovePatch(id);
  return patches;
}

void AnalyseConnexity(SegmentationRun& run, const VRKRawCollint& patches) {
  for (const int id : patches) AnalyseConnexityOfPatch(run, id, true);
}

void AnalyseConnexity(SegmentationRun& run) {
  AnalyseConnexity(run, run.segments.GetPartition().GetSubSets());
}
