/*
 * Finds the place on a group of triangles that lies nearest to their middle, and prepares points
 * along a tube for a run. ImposeTubePoints orders the points, fills them up when they are too few,
 * smooths them and leaves them in the run together with the radius; fewer than two points change
 * nothing.
 */
#include "patch_growing/tube_points.h"

#include "fillet_sections/point_chain.h"
#include "segments/patch_geometry.h"

VRKPolyTriangleTree::Closest ProjectCentroidOnTriangles(const VRKIPolyMesh& mesh,
                                                        const VRKRawCollint& triangles) {
  return VRKPolyTriangleTree(mesh, triangles)
      .GetClosest(GetMeanPoint(GetPositions(mesh, GetVerticesOfFacets(mesh, triangles))));
}

namespace {

std::vector<VRKMathPoint> ResamplePolyline(std::span<const VRKMathPoint> points, int nbWanted) {
  double length = 0;
  for (std::size_t i = 1; i < points.size(); ++i) length += points[i].DistanceTo(points[i - 1]);
  const double step = length / (nbWanted - 1);
  std::vector<VRKMathPoint> resampled{points.front()};
  for (std::size_t i = 1; i < points.size(); ++i) {
    // The given points stay and each stretch is cut by itself, so the count can miss nbWanted.
    // Stretches of 3 and 1 with 5 wanted give a step of 1 and 3 + 1 pieces.
    const int nbPieces =
        std::max(1, static_cast<int>(std::lround(points[i].DistanceTo(points[i - 1]) / step)));
    for (int j = 1; j <= nbPieces; ++j)
      resampled.push_back(Lerp(points[i - 1], points[i], static_cast<double>(j) / nbPieces));
  }
  return resampled;
}

}  // namespace

void ImposeTubePoints(ExpansionRun& run, std::vector<VRKMathPoint> points, double radius, int nbWanted) {
  if (points.size() < 2) return;
  SortSectionsByProximity(points);
  if (points.size() >= 2 && static_cast<int>(points.size()) < nbWanted)
    points = ResamplePolyline(points, nbWanted);
  constexpr int kSmoothings = 2;
  // The two ends stay fixed. Heights 0, 4, 0 become 0, 2, 0 and then 0, 1, 0.
  for (int pass = 0; pass < kSmoothings; ++pass)
    for (std::size_t i = 1; i + 1 < points.size(); ++i)
      points[i] = Lerp(points[i], Lerp(points[i - 1], points[i + 1], 0.5), 0.5);
  run._ImposedPtsForFillet = std::move(points);
  run._ImposedFilletRadius = radius;
}
