/*
 * Finds the one or two main borders of a fillet band and sets up the tables that are filled while
 * sections spread over it. PrepareBand does both. IsClosedBand reads the stored borders, so it
 * must come later; it tells whether the band is a tube between two circles.
 */
#include <algorithm>

#include "fillet_sections/fillet_band.h"
#include "math/polyline.h"
#include "mesh_tools/facet_sets.h"
#include "mesh_tools/holes.h"

namespace {

// The surface leaves the circle of a border along its axis, as a tube does; a fillet round a shaft leaves the
// one on the flat face across it.
bool RunsAlongAxis(const FilletBand& band, int border, const VRKMathVector& axis) {
  constexpr double kLargestSlope = 0.25;
  double sum = 0;
  for (const int v : band.borders[border]) sum += std::abs(Dot(band.mesh.GetNormal(v), axis));
  // Compares the mean of the absolute cosines with 0.25: a tube wall gives about 0, a flat face
  // across the axis about 1.
  return sum < kLargestSlope * static_cast<double>(band.borders[border].size());
}

}  // namespace

bool FindBorders(FilletBand& band) {
  struct Border {
    std::vector<int> vertices;
    std::vector<VRKMathPoint> points;
    double length = 0;
  };
  std::vector<Border> all;
  for (const VRKRawCollint& hole : VRKPolyGetHolesOper::Run(band.mesh)) {
    // The loop repeats its first vertex at the end. The points keep it until the length is
    // measured, so that the closing edge counts.
    Border border{{hole.begin(), hole.end() - 1}, {}, 0};
    for (const int v : hole) border.points.push_back(band.mesh.GetVertexPosition(v));
    border.length = GetPolylineLength(border.points);
    border.points.pop_back();
    all.push_back(std::move(border));
  }
  if (all.empty()) return false;
  std::ranges::stable_sort(all, std::greater(), &Border::length);
  // A second border counts when longer than a quarter of the first: 30 beside 100 does, 20 does
  // not.
  const std::size_t count = all.size() > 1 && all[1].length > all[0].length / 4 ? 2 : 1;
  for (std::size_t i = 0; i < count; ++i) {
    band.borders.push_back(std::move(all[i].vertices));
    band.borderPoints.push_back(std::move(all[i].points));
  }
  band.borderLines.emplace(band.borderPoints);
  return true;
}

bool PrepareBand(FilletBand& band) {
  if (!FindBorders(band)) return false;
  // Indexed by vertex number, the largest included, hence one more.
  band.vertices.resize(static_cast<std::size_t>(band.mesh.GetMaxVertexIndex()) + 1);
  for (const std::vector<int>& border : band.borders)
    for (const int v : border) band.vertices[v].isOnBorder = true;
  band.isTriangleReached.resize(static_cast<std::size_t>(band.mesh.GetMaxTriangleIndex()) + 1);
  return true;
}

bool IsClosedBand(const FilletBand& band) {
  if (band.borders.size() < 2) return false;
  std::array<VRKMathPoint, 2> centroids;
  for (int i = 0; i < 2; ++i) {
    const std::vector<VRKMathPoint>& points = band.borderPoints[i];
    SectionOnVertex circle;
    if (!FitCircle(points, circle)) return false;
    const double length = GetPolylineLength(points),
                 meanStep = length / static_cast<double>(points.size() - 1);
    // The stored points lack the closing edge, so the length falls about one step short. For 36
    // points on a circle of radius 1 it is 6.10 against 6.28, well within two steps of 0.17.
    if (std::abs(2 * VRKPI * circle._Radius - length) >= 2 * meanStep) return false;
    if (!RunsAlongAxis(band, i, circle._Axis)) return false;
    centroids[i] = GetMeanPoint(points);
  }
  return centroids[0].DistanceTo(centroids[1]) > band.mesh.GetBoundingBox().GetDiagonal() / 10;
}
