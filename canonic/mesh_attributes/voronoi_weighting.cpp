/*
 * Splits the area of each triangle among its three corners, as Voronoi cells would where no angle
 * is obtuse, and stores the shares under the triangle's index. Run works in parallel without
 * locks, since each triangle writes only its own slot.
 */
#include "VRKPolyVoronoiWeighting.h"
#include "mesh/facet_geometry.h"
#include "system/parallel.h"

VRKPolyVoronoiWeighting::VRKPolyVoronoiWeighting(const VRKIPolyMesh& mesh, const VRKTolerance& tolerance)
    : _Mesh(&mesh),
      _Weights(static_cast<std::size_t>(mesh.GetMaxTriangleIndex()) + 1),
      _Tolerance(tolerance) {}

namespace {

std::array<double, 3> CornerAreas(const std::array<VRKMathPoint, 3>& p, const VRKTolerance& tolerance) {
  if (!VRKFacetHasArea(p, tolerance)) return {};
  const double doubledArea = VRKFacetDoubledArea(p).Norm();
  const double area = doubledArea / 2;

  std::array<double, 3> cotangents;  // at each corner
  for (int k = 0; k < 3; ++k) cotangents[k] = Dot(p[(k + 1) % 3] - p[k], p[(k + 2) % 3] - p[k]) / doubledArea;
  // Past a right angle the circumcentre leaves the triangle and the formula below could give
  // negative shares.
  for (int k = 0; k < 3; ++k)
    if (cotangents[k] < 0) {
      std::array<double, 3> parts{area / 4, area / 4, area / 4};
      parts[k] = area / 2;
      return parts;
    }

  std::array<double, 3> parts;
  for (int k = 0; k < 3; ++k) {
    const int b = (k + 1) % 3, c = (k + 2) % 3;
    // With legs of 2 and a right angle the cotangents are 0, 1 and 1: the shares are 1, 0.5 and
    // 0.5, together the area 2.
    parts[k] =
        (p[k].SquareDistanceTo(p[b]) * cotangents[c] + p[k].SquareDistanceTo(p[c]) * cotangents[b]) / 8;
  }
  return parts;
}

}  // namespace

HRESULT VRKPolyVoronoiWeighting::Run() {
  _Weights.resize(static_cast<std::size_t>(_Mesh->GetMaxTriangleIndex()) + 1);
  VRKParallelFor(1, _Mesh->GetMaxTriangleIndex() + 1, [&](int triangle) {
    if (_Mesh->IsValidTriangle(triangle))
      _Weights[triangle] = CornerAreas(_Mesh->GetTrianglePositions(triangle), _Tolerance);
  });
  return S_OK;
}
