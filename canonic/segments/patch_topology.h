#pragma once

#include "mesh_tools/triangle_walk.h"
#include "segments/segmentation_run.h"

// Which triangles bound a patch, which patches touch, and how large they are. Every step that moves triangles
// uses these. Numbers without a patch give nothing.

// Gives a triangle to a patch and connects that patch with those across the triangle's sides.
void MoveFacetToPatch(SegmentationRun& run, int facet, int patch);

// Connects the patch with every patch that holds a neighbour of its triangles. Needed only after triangles
// were moved without MoveFacetToPatch.
void UpdatePatchNeighborhoodBqv(SegmentationRun& run, int patch);
// Makes the patch's contour anew; what it names across a side is the patch there.
void UpdatePatchTopologyBqv(SegmentationRun& run, int patch);

// The patches hold every triangle of the surface.
bool VerifNbTriangles(const SegmentationRun& run);

// Triangles of the patch with a side on the mesh's border or against another patch.
VRKRawCollint BoundaryFacetsOfPatch(const SegmentationRun& run, const VRKPolyGeometric2DPatch& patch);

// Every two triangles of p and q that share a side, in the order of the smaller patch's triangles.
struct FacingFacets {
  int ofP, ofQ;
};
std::vector<FacingFacets> ComputeNeighboorOfTwoPatchs(const SegmentationRun& run, int p, int q);
// Hands them to goesOn(pair) until it answers false.
template <class GoesOn>
void ForFacingFacets(const SegmentationRun& run, int p, int q, GoesOn&& goesOn) {
  if (p == q) return;
  const VRKPolyIntegerSetPartition& partition = run.segments.GetPartition();
  const bool walksP = partition.GetNbElements(p) <= partition.GetNbElements(q);
  const int beside = walksP ? q : p;
  for (const int facet : partition.GetSubSetElements(walksP ? p : q))
    for (const int next : VRKTrianglesBeside(run.mesh, facet))
      if (run.segments.GetElementPatch(next) == beside &&
          !goesOn(walksP ? FacingFacets{facet, next} : FacingFacets{next, facet}))
        return;
}

double GetArea(const SegmentationRun& run, const VRKRawCollint& facets);  // after InitAlloc, as the next one
double EstimateAreaOfPatch(const SegmentationRun& run, const VRKPolyGeometric2DPatch& patch);
double EstimateDiagonalOfPatch(const SegmentationRun& run,
                               const VRKPolyGeometric2DPatch& patch);  // of its box
