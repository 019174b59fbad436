/*
 * Builds one family of principal curvature: signs that make the corner directions of a triangle
 * agree, and the slope of the curvature along its own direction at each vertex. A first pass over
 * the triangles turns the corner directions into the facet's plane, finds the signs and keeps a
 * slope per corner weighted by area. A second pass gathers these at the vertices, so it must wait
 * until the first is complete.
 */
#include "mesh_attributes/curvature_family.h"

#include "mesh_attributes/shortest_turn.h"
#include "mesh_attributes/triangle_gradient.h"
#include "system/parallel.h"

VRKMathVector CurvatureFamily::GetDirection(int vertex, const VRKMathVector& facetNormal) const {
  // The normal may lie on either side; bringing it to the facet's side first keeps the turn within
  // 90 degrees.
  const VRKMathVector& own = normal[vertex];
  return ShortestTurn(Dot(own, facetNormal) < 0 ? -own : own, facetNormal)(direction[vertex]);
}

std::array<VRKMathVector, 3> CurvatureFamily::GetDirections(const VRKIPolyMesh& mesh, int triangle) const {
  const std::array<int, 3> corners = mesh.GetTriangle(triangle);
  const VRKMathVector facetNormal = VRKFacetNormal(mesh.GetTrianglePositions(triangle));
  std::array<VRKMathVector, 3> directions;
  for (int k = 0; k < 3; ++k) directions[k] = GetDirection(corners[k], facetNormal);
  return directions;
}

namespace {

// Zeros when no signs make every two of the directions agree. Turning one of them changes two of the three
// products at once: all can be made positive when their product is.
std::array<std::int8_t, 3> FindSigns(const std::array<VRKMathVector, 3>& directions) {
  const auto& [a, b, c] = directions;
  const double ab = Dot(a, b), bc = Dot(b, c), ca = Dot(c, a);
  const int nbNegative = (ab < 0) + (bc < 0) + (ca < 0);
  // A product of 0 gives no sign to go by. With ab < 0, bc < 0 and ca > 0 the signs are 1, -1, 1,
  // and all three products become positive.
  if (ab == 0 || bc == 0 || ca == 0 || nbNegative % 2 != 0) return {};
  return {1, static_cast<std::int8_t>(ab < 0 ? -1 : 1), static_cast<std::int8_t>(ca < 0 ? -1 : 1)};
}

}  // namespace

CurvatureFamily MakeCurvatureFamily(const VRKIPolyMesh& mesh, std::vector<double> curvature,
                                    std::vector<VRKMathVector> direction,
                                    std::span<const VRKMathVector> normal) {
  CurvatureFamily family{std::move(curvature), std::move(direction), normal, {}, {}};
  const std::size_t nbTriangles = static_cast<std::size_t>(mesh.GetMaxTriangleIndex()) + 1;
  family.signs.resize(nbTriangles);
  family.extremality.resize(family.curvature.size());

  std::vector<std::array<double, 3>> areaTimesSlopes(nbTriangles);  // along the direction of each corner
  std::vector<double> areas(nbTriangles);
  VRKParallelFor(1, mesh.GetMaxTriangleIndex() + 1, [&](int t) {
    if (!mesh.IsValidTriangle(t)) return;
    const std::array<VRKMathVector, 3> directions = family.GetDirections(mesh, t);
    family.signs[t] = FindSigns(directions);
    // Skipped triangles keep an area and slopes of 0, and so drop out of both sums below.
    if (!family.IsRegular(t)) return;
    const std::array<VRKMathPoint, 3> p = mesh.GetTrianglePositions(t);
    VRKFacetNormal(p, &areas[t]);
    const auto [a, b, c] = mesh.GetTriangle(t);
    const VRKMathVector gradient =
        TriangleGradient(p, {family.curvature[a], family.curvature[b], family.curvature[c]});
    // The signs are left out here, so that all slopes gathered at a vertex refer to that vertex's
    // own direction.
    for (int k = 0; k < 3; ++k) areaTimesSlopes[t][k] = areas[t] * Dot(gradient, directions[k]);
  });

  VRKParallelFor(1, mesh.GetNbVertices() + 1, [&](int v) {
    double sum = 0, area = 0;
    for (const int t : mesh.GetFacetNeighborsOfVertex(v)) {
      sum += areaTimesSlopes[t][VRKFacetCorner(mesh.GetTriangle(t), v)];
      area += areas[t];
    }
    family.extremality[v] = area > 0 ? sum / area : 0.0;
  });
  return family;
}
