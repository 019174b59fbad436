/*
 * Finds the connected pieces of patches and splits patches that have several. Walks from triangle
 * to triangle within one owner do the finding. The stamps in the run remember which patches were
 * whole, so an unchanged patch is not walked again. MakeRoomForStamps has to come before
 * IsInOnePiece, which indexes the stamps without a check.
 */
#include "mesh_tools/triangle_walk.h"
#include "segmentation_steps/steps.h"
#include "segments/patch_topology.h"
#include "system/parallel.h"

VRKRawCollint ConnexePropagateFacet(const SegmentationRun& run, int facet) {
  const int owner = run.segments.GetElementPatch(facet);
  if (owner == 0) return {};
  return VRKWalkTriangles(run.mesh, {facet},
                          [&](int next) { return run.segments.GetElementPatch(next) == owner; });
}

// Unlike ConnexePropagateFacet, this also walks from a triangle of no patch, through others of no
// patch.
VRKRawCollint ConnexeExpandFacet(const SegmentationRun& run, int facet, const VRKRawCollint& barrier) {
  const VRKNumberSet isBarrier(barrier);
  const int owner = run.segments.GetElementPatch(facet);
  return VRKWalkTriangles(run.mesh, {facet}, [&](int next) {
    return run.segments.GetElementPatch(next) == owner && !isBarrier.Contains(next);
  });
}

// A piece is followed through the whole patch, beyond the given triangles if need be. A triangle
// of no patch adds an empty piece.
std::vector<VRKRawCollint> GetPieces(const SegmentationRun& run, const VRKRawCollint& facets) {
  std::vector<VRKRawCollint> pieces;
  VRKNumberSet isMet;
  for (const int facet : facets) {
    if (isMet.Contains(facet)) continue;
    pieces.push_back(ConnexePropagateFacet(run, facet));
    for (const int met : pieces.back()) isMet.Insert(met);
  }
  return pieces;
}

namespace {

void MakeRoomForStamps(SegmentationRun& run, int patch) {
  std::vector<std::uint32_t>& stamps = run._StampsInOnePiece;
  if (patch >= std::ssize(stamps)) stamps.resize(static_cast<std::size_t>(patch) + 1);
}

// Walks over a patch only when its triangles have changed since it was last found in one piece.
bool IsInOnePiece(SegmentationRun& run, int patch) {
  const VRKPolyIntegerSetPartition& partition = run.segments.GetPartition();
  std::vector<std::uint32_t>& stamps = run._StampsInOnePiece;
  if (stamps[patch] == partition.GetStamp(patch)) return true;
  // The patch is whole if the walk from its first triangle reaches all: 7 out of 10 means more
  // pieces. That answer is not stored, so such a patch is walked again next time.
  if (ConnexePropagateFacet(run, partition.GetFirstElement(patch)).Size() < partition.GetNbElements(patch))
    return false;
  stamps[patch] = partition.GetStamp(patch);
  return true;
}

}  // namespace

VRKRawCollint AnalyseConnexityOfPatch(SegmentationRun& run, int id, bool keepForm) {
  const VRKPolyGeometric2DPatch* patch = run.segments.GetPatch(id);
  if (!patch || patch->GetNbElements() == 0) return {};
  MakeRoomForStamps(run, id);
  if (IsInOnePiece(run, id)) return {};
  // All pieces are collected before the first triangle moves, as the walks go by the present
  // owners.
  const std::vector<VRKRawCollint> pieces = GetPieces(run, patch->GetElements());
  const auto largest = std::max_element(pieces.begin(), pieces.end(),
                                        [](const auto& a, const auto& b) { return a.Size() < b.Size(); });

  VRKRawCollint patches;
  for (const VRKRawCollint& piece : pieces) {
    // The largest piece, by number of triangles, stays in the old patch and so keeps its number
    // and form.
    if (keepForm && &piece == &*largest) continue;
    const int added = run.segments.AddFreeSurfPatch().GetId();
    for (const int facet : piece) MoveFacetToPatch(run, facet, added);
    patches.Append(added);
  }
  // Without keepForm every piece has moved out, and the emptied patch goes.
  if (keepForm)
    patches.Append(id);
  else
    run.segments.RemovePatch(id);
  return patches;
}

void FindWholePatches(SegmentationRun& run) {
  const VRKRawCollint patches = run.segments.GetPartition().GetSubSets();
  // Resizing inside the parallel loop would move the stamps while other threads use them.
  MakeRoomForStamps(run, run.segments.GetNbPatchs());
  // Only the stamps matter here; the answers are dropped.
  VRKParallelFor(1, patches.Size() + 1, [&](int i) { IsInOnePiece(run, patches[i]); });
}

void AnalyseConnexity(SegmentationRun& run, const VRKRawCollint& patches) {
  for (const int id : patches) AnalyseConnexityOfPatch(run, id, true);
}

void AnalyseConnexity(SegmentationRun& run) {
  // Stamping in parallel first leaves only the split patches to be walked one after another.
  FindWholePatches(run);
  AnalyseConnexity(run, run.segments.GetPartition().GetSubSets());
}
