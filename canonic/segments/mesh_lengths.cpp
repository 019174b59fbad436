#include "segments/mesh_lengths.h"

#include <Eigen/Dense>
#include <algorithm>
#include <cmath>

#include "math/box.h"
#include "math/plane.h"
#include "mesh/facet_geometry.h"
#include "system/parallel.h"

namespace {

// Vertices round one of them, itself first, and the normals of the triangles there.
struct Surroundings {
  VRKRawCollint vertices;
  std::vector<VRKMathVector> normals;
};

void AddRing(const VRKIPolySurface& mesh, Surroundings& around) {
  VRKRawCollint ring;
  for (const int vertex : VRKRawCollint(around.vertices)) {
    ring.RemoveAll();
    mesh.GetVertexNeighborsOfVertex(vertex, ring);
    around.vertices.Append(ring);
    for (const int facet : mesh.GetFacetNeighborsOfVertex(vertex))
      around.normals.push_back(VRKFacetNormal(mesh.GetTrianglePositions(facet)));
  }
  around.vertices.RemoveDuplicates();
}

// What a height function of the second degree, or up to the fourth, leaves of the vertices round one of them.
// All 0 where they lie on one; each with the noise's deviation else.
struct Remainders {
  double bend = 0;  // how much the terms of the second degree matter; with noise alone, that of three values
  std::vector<double> values;
};

// None at a sharp edge. Beyond the second degree it takes two rings of vertices.
Remainders GetRemainders(const VRKIPolySurface& mesh, int vertex, int degree) {
  constexpr double kSharp = 0.7, kSingular = 1e-6;  // the former a cosine between normals
  Surroundings around{{vertex}, {}};
  AddRing(mesh, around);
  if (degree > 2) AddRing(mesh, around);
  VRKMathVector sum;
  for (const VRKMathVector& normal : around.normals) sum += normal;
  const VRKMathVector mean = sum.Normalized();
  for (const VRKMathVector& normal : around.normals)
    if (!(Dot(normal, mean) >= kSharp)) return {};

  const Eigen::Index nbTerms = (degree + 1) * (degree + 2) / 2, count = around.vertices.Size();
  if (count <= nbTerms) return {};
  const VRKMathPoint origin = mesh.GetVertexPosition(vertex);
  const VRKMathPlane plane(origin, mean);
  double size = 0;
  for (const int other : around.vertices)
    size = std::max(size, origin.DistanceTo(mesh.GetVertexPosition(other)));
  Eigen::MatrixXd rows(count, nbTerms);
  Eigen::VectorXd heights(count);
  for (Eigen::Index i = 0; i < count; ++i) {
    const VRKMathPoint p = mesh.GetVertexPosition(around.vertices[static_cast<int>(i) + 1]);
    double u = 0, v = 0;
    plane.Project(p, u, v);
    heights[i] = plane.GetHeight(p);
    Eigen::Index column = 0;
    for (int total = 0; total <= degree; ++total)
      for (int k = 0; k <= total; ++k)
        rows(i, column++) = std::pow(u / size, total - k) * std::pow(v / size, k);
  }
  const Eigen::HouseholderQR<Eigen::MatrixXd> solver(rows);
  if (!(solver.matrixQR().diagonal().cwiseAbs().minCoeff() > kSingular)) return {};
  const Eigen::VectorXd turned = solver.householderQ().transpose() * heights;
  Remainders found{turned.segment<3>(3).norm(), {}};
  for (Eigen::Index i = nbTerms; i < count; ++i) found.values.push_back(std::abs(turned[i]));
  return found;
}

// The value that a share of all does not exceed.
double GetQuantile(std::vector<double>& values, double share) {
  const auto place = values.begin() + static_cast<std::ptrdiff_t>(share * static_cast<double>(values.size()));
  std::nth_element(values.begin(), place, values.end());
  return *place;
}

struct Estimate {
  double deviation = 0;
  double bend = 0;  // in the flattest tenth of the places; about the deviation on planes
};

Estimate EstimateNoise(const VRKIPolySurface& mesh, int degree) {
  constexpr int kMostVertices = 10'000;
  constexpr std::size_t kFewest = 300;
  const int nbVertices = mesh.GetMaxVertexIndex(), step = 1 + nbVertices / kMostVertices;
  std::vector<Remainders> found(static_cast<std::size_t>(nbVertices / step));
  VRKParallelFor(0, static_cast<int>(found.size()),
                 [&](int i) { found[i] = GetRemainders(mesh, 1 + i * step, degree); });
  std::vector<double> bends, values;
  for (const Remainders& remainders : found) {
    if (remainders.values.empty()) continue;
    bends.push_back(remainders.bend);
    values.insert(values.end(), remainders.values.begin(), remainders.values.end());
  }
  if (values.size() < kFewest) return {};
  // In units of the deviation, for normal distributions. Creases and places where the curvature changes raise
  // the larger shares, so the smallest estimate counts.
  return {std::min({GetQuantile(values, 0.125) / 0.1573, GetQuantile(values, 0.25) / 0.3186,
                    GetQuantile(values, 0.5) / 0.6745}),
          GetQuantile(bends, 0.1) / 0.7644};
}

}  // namespace

double MeasureNoise(const VRKIPolySurface& mesh) {
  const Estimate estimate = EstimateNoise(mesh, 2);
  if (estimate.deviation == 0 || estimate.deviation > estimate.bend / 2) return estimate.deviation;
  // Of a curved surface the next degree leaves much less, of noise nearly as much. The third says little:
  // many surfaces bend alike to both sides.
  constexpr double kMuchLess = 1.0 / 3;
  const double third = EstimateNoise(mesh, 3).deviation, fourth = EstimateNoise(mesh, 4).deviation;
  return fourth > kMuchLess * third ? std::min({estimate.deviation, third, fourth}) : 0;
}

MeshLengths::MeshLengths(const VRKIPolySurface& mesh, const VRKPolyCanonicTolerances& tolerances,
                         bool isExactSet) {
  constexpr double kSmall = 50, kLarge = 2000, kLeastNoise = 0.02;  // millimetres
  const double diagonal = mesh.GetBoundingBox().GetDiagonal();
  unit = std::min(1.0, std::pow(diagonal / kSmall, 1.5));  // small parts are made more finely
  largeUnit = std::max(1.0, diagonal / kLarge);
  noise = kNoisePerDeviation * MeasureNoise(mesh);
  if (noise < kLeastNoise * unit) noise = 0;
  flat = Widen(std::min(tolerances._Sag, 0.05 * unit));
  exact = isExactSet ? tolerances._Exact : tolerances._Exact * unit;
}
