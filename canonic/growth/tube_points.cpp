/*
 * Finds a point on a set of triangles near their middle, and turns loose points along a tube into
 * a smooth, ordered line.
 */
#include "growth/tube_points.h"

#include "fillet_sections/point_chain.h"
#include "math/polyline.h"
#include "mesh_tools/facet_sets.h"

VRKPolyTriangleTree::Closest ProjectCentroidOnTriangles(const VRKIPolyMesh& mesh,
                                                        const VRKRawCollint& triangles) {
  return VRKPolyTriangleTree(mesh, triangles)
      .GetClosest(GetMeanPoint(GetPositions(mesh, GetVerticesOfFacets(mesh, triangles))));
}

std::vector<VRKMathPoint> SortTubePoints(std::vector<VRKMathPoint> points, int nbWanted) {
  if (points.size() < 2) return {};
  SortSectionsByProximity(points);
  if (points.size() >= 2 && static_cast<int>(points.size()) < nbWanted)
    points = ResamplePolyline(points, nbWanted);
  constexpr int kSmoothings = 2;
  // Moves each inner point halfway to the middle of its neighbours, the one before it already
  // moved. The ends stay: heights 0, 4, 0 become 0, 2, 0 and then 0, 1, 0.
  for (int pass = 0; pass < kSmoothings; ++pass)
    for (std::size_t i = 1; i + 1 < points.size(); ++i)
      points[i] = Lerp(points[i], Lerp(points[i - 1], points[i + 1], 0.5), 0.5);
  return points;
}
