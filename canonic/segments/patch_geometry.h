#pragma once

#include "mesh_tools/facet_sets.h"
#include "segments/segmentation_run.h"

// What the steps measure on patches and sets of triangles. All need the tables of InitAlloc.

std::vector<VRKMathPoint> GetCentres(const SegmentationRun& run, const VRKRawCollint& facets);
// Of all that have one; opposite ones cancel out.
VRKMathVector GetMeanNormal(const SegmentationRun& run, const VRKRawCollint& facets);
// Puts a flat patch on the mean plane of its triangles, on the side of its present one. Other kinds stay.
void SetMeanPlane(const VRKIPolyMesh& mesh, VRKPolyGeometric2DPatch& patch);

// How far the farthest of their corners lies from the mean plane of triangles; 0 for those on one line.
double GetUnevenness(const SegmentationRun& run, const VRKRawCollint& facets);
// One plane holds them but for slight waves.
bool IsNearlyFlat(const SegmentationRun& run, const VRKRawCollint& facets);
// Two flat patches that are parallel need not lie in one plane: floors fall by a percent. What is much
// smaller follows a wave of its neighbour. Costs as much as both have triangles.
bool LieInOnePlane(const SegmentationRun& run, const VRKPolyGeometric2DPatch& p,
                   const VRKPolyGeometric2DPatch& q);

// One unit normal for each of the vertices, which are GetVerticesOfFacets: the mean over those of the
// triangles that meet there. Near the border of a patch it is the patch's own normal, not the mesh's.
std::vector<VRKMathVector> ComputeNormalsVerticesOfPatch(const SegmentationRun& run,
                                                         const VRKRawCollint& facets,
                                                         const VRKRawCollint& vertices);

// The triangle of the mesh nearest to the mean of the patch's vertices. It need not belong to the patch: the
// mean of a bent one lies beside it.
int ComputeSeedOfPatch(SegmentationRun& run, const VRKPolyGeometric2DPatch& patch);

// The nearest place on the mesh. One on an edge slips to the edge's nearer end.
struct MeshPlace {
  int vertex = 0, triangle = 0;  // the nearest corner of the nearest triangle
  VRKMathPoint point;
};
MeshPlace DistancePointToPolyMesh(SegmentationRun& run, const VRKMathPoint& point);

// The seed and all that is connected with it by triangles whose normals agree with the direction to half a
// degree, whichever patch holds them.
VRKRawCollint ExpandWithNormal(const SegmentationRun& run, int seed, const VRKMathVector& direction);

// The triangle fits the form of the patch: a plane by its normal and roughly by its corners, or by all of
// these within 0.001; a curved form by all corners within a hundredth of its radius, at most 0.1. Other kinds
// take every triangle.
bool AddFacetToCanonicPatch(const SegmentationRun& run, int facet, const VRKPolyGeometric2DPatch& patch);

// The form of the same kind that fits the points best, found from this one.
std::optional<CanonicForm> FitAnew(const CanonicForm& form, std::span<const VRKMathPoint> points);
// Fits a cylinder or torus anew when its vertices lie farther than 0.01 from it and the new form is nearer.
void UpdateParametersOfPatch(SegmentationRun& run, int patch);
void UpdateParametersOfPatches(SegmentationRun& run);  // of all

inline int sgn(double x, double tolerance) {  // 0 within the tolerance
  return std::abs(x) <= tolerance ? 0 : x > 0 ? 1 : -1;
}
