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
  const double radius = Dot(way, to - from) / (to - from).SquareNorm();  // negative inside a hole
  return FitCylinder(FitPoints(GetPositions(mesh, GetVerticesOfFacets(mesh, row))),
                     {VRKFacetCentroid(first) - radius * from, axis, std::abs(radius)}, kMostSteps);
}
