/*
 * Gathers the geometry of a patch once, with its area and the diagonal of its box, and derives a
 * curvature at each of its points from one common quadric.
 */
#include "patches/patch_shape.h"

#include "math/box.h"
#include "patches/patch_geometry.h"

// The other members read facets, as givenFacets has been moved from; facets must therefore be
// declared before them.
PatchShape::PatchShape(const SegmentationRun& run, VRKRawCollint givenFacets)
    : facets(std::move(givenFacets)),
      vertices(GetVerticesOfFacets(run.mesh, facets)),
      points(GetPositions(run.mesh, vertices)),
      normals(ComputeNormalsVerticesOfPatch(run, facets)),
      fitPoints(points) {
  VRKMathBox box;
  for (const VRKMathPoint& p : points) box.AddInside(p);
  diagonal = box.GetDiagonal();
  for (const int facet : facets) {
    centres.push_back(run._FacetCenters[facet]);
    area += run._FacetAreas[facet];
  }
}

std::vector<QuadricCurvature> ComputeCurvatures(const PatchShape& shape) {
  // The quadric comes from fitPoints but is evaluated at points. Without a quadric the result is
  // empty, not one entry per point.
  const auto quadric = ComputeConic(shape.fitPoints, shape.normals);
  if (!quadric) return {};
  std::vector<QuadricCurvature> curvatures;
  curvatures.reserve(shape.points.size());
  for (const VRKMathPoint& p : shape.points)
    curvatures.push_back(EvalCurvature(*quadric, shape.fitPoints, p));
  return curvatures;
}
