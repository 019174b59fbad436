/*
 * Keeps the graph of touching patches and their contours in step with the triangles, and measures
 * patches. Moving a triangle adds connections at once, but a contour is made only on request, from
 * the patch numbers found across the sides at that moment. So contours have to be updated after
 * the moves, not before.
 */
#include "segments/patch_topology.h"

#include "mesh_tools/facet_sets.h"
#include "system/number_set.h"
#include "system/parallel_collect.h"

namespace {

void ConnectAcrossSides(SegmentationRun& run, int facet, int patch) {
  for (const int neighbour : VRKTrianglesBeside(run.mesh, facet))
    if (const int other = run.segments.GetElementPatch(neighbour); other != 0 && other != patch)
      run.segments.ConnectPatchs(patch, other);
}

}  // namespace

void MoveFacetToPatch(SegmentationRun& run, int facet, int patch) {
  // Connections are made only when the partition accepts the move. Those that the triangle gave
  // its former patch remain, as nothing here takes a connection away.
  if (run.segments.AddElementToPatch(facet, patch) >= 0) ConnectAcrossSides(run, facet, patch);
}

void UpdatePatchNeighborhoodBqv(SegmentationRun& run, int patch) {
  for (const int facet : run.segments.GetPartition().GetSubSetElements(patch))
    ConnectAcrossSides(run, facet, patch);
}

namespace {

// The patch's triangles at vertices of its border, in their order. Where more than two triangles share a
// side, any of them may be at one.
VRKRawCollint GetFacetsAtBorder(const SegmentationRun& run, const VRKPolyGeometric2DPatch& patch) {
  VRKRawCollint facets = patch.GetElements();
  // Here the shortcut by neighbours can't be trusted to find the border, so the whole patch is
  // returned.
  if (!run.mesh.HasAtMostTwoTrianglesPerSide()) return facets;
  // Two passes are needed: the first collects the ends of border sides, the second takes every
  // triangle with such a vertex. A triangle that touches the border with just one corner has no
  // border side and would be missed by the first alone.
  VRKNumberSet onBorder;
  for (const int facet : facets) {
    const std::array<int, 3> neighbours = run.mesh.GetTriangleNeighbors(facet);
    for (int k = 0; k < 3; ++k) {
      if (run.segments.GetElementPatch(neighbours[k]) == patch.GetId()) continue;
      const std::array<int, 3> corners = run.mesh.GetTriangle(facet);
      onBorder.Insert(corners[k]);
      // Neighbour k lies across the side from corner k to the next one; for k = 2 the remainder
      // leads back to corner 0.
      onBorder.Insert(corners[(k + 1) % 3]);
    }
  }
  VRKRawCollint atBorder;
  for (const int facet : facets)
    if (std::ranges::any_of(run.mesh.GetTriangle(facet), [&](int v) { return onBorder.Contains(v); }))
      atBorder.Append(facet);
  return atBorder;
}

}  // namespace

void UpdatePatchTopologyBqv(SegmentationRun& run, int patch) {
  VRKPolyGeometric2DPatch* found = run.segments.GetPatch(patch);
  if (!found) return;
  VRKPolyContour& contour = found->GetContour();
  // Old bars must go first, or sides that are no longer on the border would stay in the contour.
  contour.Clear();
  const bool isSurface = run.mesh.HasAtMostTwoTrianglesPerSide();
  for (const int facet : GetFacetsAtBorder(run, *found)) {
    const std::array<int, 3> corners = run.mesh.GetTriangle(facet);
    const std::array<int, 3> neighbours = run.mesh.GetTriangleNeighbors(facet);
    for (int k = 0; k < 3; ++k) {
      const int other = run.segments.GetElementPatch(neighbours[k]);
      // GetTriangleNeighbors names one triangle per side. Where more may meet, finding this patch
      // there doesn't prove that the side is inside, so the bar keeps the patch number instead.
      const bool isInside = isSurface && other == patch;
      contour.AddBar(corners[k], corners[(k + 1) % 3], isInside ? VRKPolyContour::kInside : other);
    }
  }
  // The loops depend on the bars, so they are updated after the last one is added.
  contour.UpdateLoops();
}

// Compares totals only: patches of 60 and 39 triangles fail on a mesh of 100. Numbers without a
// patch are skipped.
bool VerifNbTriangles(const SegmentationRun& run) {
  int count = 0;
  for (int id = 1; id <= run.segments.GetNbPatchs(); ++id)
    if (const VRKPolyGeometric2DPatch* patch = run.segments.GetPatch(id)) count += patch->GetNbElements();
  return count == run.mesh.GetNbTriangles();
}

VRKRawCollint BoundaryFacetsOfPatch(const SegmentationRun& run, const VRKPolyGeometric2DPatch& patch) {
  const VRKRawCollint facets = patch.GetElements();
  // The list counts from 1 and the end of the range is exclusive, hence the added 1.
  return VRKRawCollint(VRKParallelCollect<int>(1, facets.Size() + 1, [&](int i, std::vector<int>& boundary) {
    const std::array<int, 3> neighbours = run.mesh.GetTriangleNeighbors(facets[i]);
    const VRKTrianglesBeside beside(run.mesh, facets[i]);
    // Two tests, because a 0 among the neighbours marks the mesh's border, while the walk beside
    // the triangle looks at the patches of those it touches.
    if (std::find(neighbours.begin(), neighbours.end(), 0) != neighbours.end() ||
        std::any_of(beside.begin(), beside.end(),
                    [&](int next) { return run.segments.GetElementPatch(next) != patch.GetId(); }))
      boundary.push_back(facets[i]);
  }));
}

std::vector<FacingFacets> ComputeNeighboorOfTwoPatchs(const SegmentationRun& run, int p, int q) {
  std::vector<FacingFacets> pairs;
  ForFacingFacets(run, p, q, [&](const FacingFacets& pair) {
    pairs.push_back(pair);
    // Answering true keeps the walk going to the last pair. For p equal to q nothing is handed
    // over and the list stays empty.
    return true;
  });
  return pairs;
}

double GetArea(const SegmentationRun& run, const VRKRawCollint& facets) {
  double area = 0;
  // Adds up the list as given, so a triangle named twice counts twice.
  for (const int facet : facets) area += run._FacetAreas[facet];
  return area;
}

double EstimateAreaOfPatch(const SegmentationRun& run, const VRKPolyGeometric2DPatch& patch) {
  // Uses the sums remembered by the run, unlike the diagonal below, which is measured anew from
  // the triangles at each call.
  return run.GetSums(patch.GetId()).area;
}

double EstimateDiagonalOfPatch(const SegmentationRun& run, const VRKPolyGeometric2DPatch& patch) {
  return GetBoxOfFacets(run.mesh, patch.GetElements()).GetDiagonal();
}
