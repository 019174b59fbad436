#include "mesh_attributes/curvature_family.h"

#include "mesh_attributes/triangle_gradient.h"
#include "system/parallel.h"

std::array<double, 3> CurvatureFamily::GetSigns(const std::array<int, 3>& corners) const {
  const VRKMathVector& reference = direction[corners[0]];
  std::array<double, 3> signs{1, 1, 1};
  for (int k = 1; k < 3; ++k)
    if (Dot(direction[corners[k]], reference) < 0) signs[k] = -1;
  return signs;
}

namespace {

// Turning a direction changes two of the three products at once: all can be made positive when their product
// is.
bool AreOrientable(const VRKMathVector& a, const VRKMathVector& b, const VRKMathVector& c) {
  const double ab = Dot(a, b), bc = Dot(b, c), ca = Dot(c, a);
  const int nbNegative = (ab < 0) + (bc < 0) + (ca < 0);
  return ab != 0 && bc != 0 && ca != 0 && nbNegative % 2 == 0;
}

}  // namespace

CurvatureFamily MakeCurvatureFamily(const VRKIPolyMesh& mesh, std::vector<double> curvature,
                                    std::vector<VRKMathVector> direction) {
  CurvatureFamily family{std::move(curvature), std::move(direction), {}, {}};
  const std::size_t nbTriangles = static_cast<std::size_t>(mesh.GetMaxTriangleIndex()) + 1;
  family.isRegular.resize(nbTriangles);
  family.extremality.resize(family.curvature.size());

  std::vector<VRKMathVector> areaTimesGradient(nbTriangles);
  std::vector<double> areas(nbTriangles);
  VRKParallelFor(1, mesh.GetMaxTriangleIndex() + 1, [&](int t) {
    if (!mesh.IsValidTriangle(t)) return;
    const auto [a, b, c] = mesh.GetTriangle(t);
    family.isRegular[t] = AreOrientable(family.direction[a], family.direction[b], family.direction[c]);
    const std::array<VRKMathPoint, 3> p = mesh.GetTrianglePositions(t);
    VRKFacetNormal(p, &areas[t]);
    areaTimesGradient[t] =
        areas[t] * TriangleGradient(p, {family.curvature[a], family.curvature[b], family.curvature[c]});
  });

  VRKParallelFor(1, mesh.GetNbVertices() + 1, [&](int v) {
    double sum = 0, area = 0;
    for (const int t : mesh.GetFacetNeighborsOfVertex(v)) {
      if (!family.isRegular[t]) continue;
      sum += Dot(areaTimesGradient[t], family.direction[v]);
      area += areas[t];
    }
    family.extremality[v] = area > 0 ? sum / area : 0.0;
  });
  return family;
}
