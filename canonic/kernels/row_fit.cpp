/*
 * Reads start values for a cylinder or a cone from the planes of a few facets of a row, then has
 * an iterative fit through all corners of the row improve them. Rows count from 1 and must not be
 * empty.
 */
#include "kernels/row_fit.h"

#include "mesh/facet_geometry.h"
#include "mesh_tools/facet_sets.h"

std::optional<CylinderValues> FitCylinderToRow(const VRKIPolyMesh& mesh, const VRKRawCollint& row) {
  constexpr int kMostSteps = 60;  // on a cylinder fewer do; the corners of a ball would take thousands
  const std::array<VRKMathPoint, 3> first = mesh.GetTrianglePositions(row[1]),
                                    last = mesh.GetTrianglePositions(row[row.Size()]);
  const VRKMathVector from = VRKFacetNormal(first), to = VRKFacetNormal(last),
                      axis = Cross(from, to).Normalized(),
                      way = VRKFacetCentroid(last) - VRKFacetCentroid(first);
  if (axis == VRKMathVector{}) return std::nullopt;
  // Along the difference of the normals, two places on a cylinder lie apart by the radius times
  // its length. Normals (1, 0, 0) and (0, 1, 0) with a way of (-5, 5, 0) give 10 / 2 = 5.
  const double radius = Dot(way, to - from) / (to - from).SquareNorm();  // negative inside a hole
  return FitCylinder(FitPoints(GetPositions(mesh, GetVerticesOfFacets(mesh, row))),
                     {VRKFacetCentroid(first) - radius * from, axis, std::abs(radius)}, kMostSteps);
}

std::optional<TruncatedCone> FitConeToRow(const VRKIPolyMesh& mesh, const VRKRawCollint& row,
                                          int iterationLimit) {
  const std::array<VRKMathPoint, 3> middle = mesh.GetTrianglePositions(row[(row.Size() + 1) / 2]),
                                    first = mesh.GetTrianglePositions(row[1]),
                                    last = mesh.GetTrianglePositions(row[row.Size()]);
  // All normals of a cone make one angle with its axis, so their differences are at right angles
  // to it.
  const VRKMathVector m = VRKFacetNormal(middle), a = VRKFacetNormal(first), b = VRKFacetNormal(last),
                      axis = Cross(a - m, b - m).Normalized();
  const double volume = Dot(m, Cross(a, b));
  if (axis == VRKMathVector{} || volume == 0) return std::nullopt;
  const VRKMathPoint origin = middle[0];
  // Cramer's rule for three planes. The origin lies in the middle one, whose term is therefore
  // zero.
  const VRKMathPoint apex =
      origin + (Dot(first[0] - origin, a) * Cross(b, m) + Dot(last[0] - origin, b) * Cross(m, a)) / volume;
  const std::vector<VRKMathPoint> corners = GetPositions(mesh, GetVerticesOfFacets(mesh, row));
  const auto cone =
      FitCone(FitPoints(corners), {apex, axis, std::asin(std::abs(Dot(m, axis)))}, iterationLimit);
  return cone ? Truncate(*cone, corners) : std::nullopt;
}
