#include "segments/mesh_lengths.h"

#include <Eigen/Dense>
#include <algorithm>
#include <cmath>

#include "math/box.h"
#include "math/plane.h"
#include "mesh/facet_geometry.h"
#include "system/parallel.h"

namespace {

constexpr int kNbCoefficients = 6;

// What a vertex and its neighbours tell. Where they lie on a quadric height function, all remainders are 0.
// On a plane with noise every value, and each of the three that the bend joins, has the noise's deviation.
struct Surroundings {
  double bend = 0;  // how much the quadric part matters
  std::vector<double> remainders;
};

// None at a sharp edge or at the border.
Surroundings GetSurroundings(const VRKIPolySurface& mesh, int vertex) {
  constexpr double kSharp = 0.7;  // cosine between the normals of a triangle and of the vertex
  const std::span<const int> facets = mesh.GetFacetNeighborsOfVertex(vertex);
  VRKRawCollint neighbours;
  mesh.GetVertexNeighborsOfVertex(vertex, neighbours);
  const auto count = static_cast<Eigen::Index>(neighbours.Size()) + 1;
  if (static_cast<int>(facets.size()) != neighbours.Size() || count <= kNbCoefficients) return {};
  std::vector<VRKMathVector> normals;
  VRKMathVector sum;
  for (const int facet : facets) {
    normals.push_back(VRKFacetNormal(mesh.GetTrianglePositions(facet)));
    sum += normals.back();
  }
  const VRKMathVector normal = sum.Normalized();
  for (const VRKMathVector& n : normals)
    if (!(Dot(n, normal) >= kSharp)) return {};

  const VRKMathPoint origin = mesh.GetVertexPosition(vertex);
  const VRKMathPlane plane(origin, normal);
  double size = 0;
  for (const int n : neighbours) size = std::max(size, origin.DistanceTo(mesh.GetVertexPosition(n)));
  if (!(size > 0)) return {};
  Eigen::MatrixXd rows = Eigen::MatrixXd::Zero(count, kNbCoefficients);
  Eigen::VectorXd heights = Eigen::VectorXd::Zero(count);
  rows(0, 0) = 1;
  for (Eigen::Index i = 1; i < count; ++i) {
    const VRKMathPoint p = mesh.GetVertexPosition(neighbours[static_cast<int>(i)]);
    double u = 0, v = 0;
    plane.Project(p, u, v);
    u /= size;
    v /= size;
    rows.row(i) << 1, u, v, u * u, u * v, v * v;
    heights[i] = plane.GetHeight(p);
  }
  const Eigen::ColPivHouseholderQR<Eigen::MatrixXd> solver(rows);
  if (solver.rank() < kNbCoefficients) return {};
  const Eigen::VectorXd turned = solver.householderQ().transpose() * heights;
  Surroundings found{turned.segment<3>(3).norm(), {}};
  for (Eigen::Index i = kNbCoefficients; i < count; ++i) found.remainders.push_back(std::abs(turned[i]));
  return found;
}

// The value that a share of all does not exceed.
double GetQuantile(std::vector<double>& values, double share) {
  const auto place = values.begin() + static_cast<std::ptrdiff_t>(share * static_cast<double>(values.size()));
  std::nth_element(values.begin(), place, values.end());
  return *place;
}

}  // namespace

double MeasureNoise(const VRKIPolySurface& mesh) {
  constexpr int kMostVertices = 20'000;
  constexpr std::size_t kFewest = 300;
  const int nbVertices = mesh.GetMaxVertexIndex(), step = 1 + nbVertices / kMostVertices;
  std::vector<Surroundings> found(static_cast<std::size_t>(nbVertices / step));
  VRKParallelFor(0, static_cast<int>(found.size()),
                 [&](int i) { found[i] = GetSurroundings(mesh, 1 + i * step); });
  std::vector<double> bends, remainders;
  for (const Surroundings& s : found) {
    if (s.remainders.empty()) continue;
    bends.push_back(s.bend);
    remainders.insert(remainders.end(), s.remainders.begin(), s.remainders.end());
  }
  if (remainders.size() < kFewest) return 0;
  // In units of the deviation, for normal distributions. Creases and places where the curvature changes raise
  // the larger shares, so the smallest estimate counts.
  const double noise =
      std::min({GetQuantile(remainders, 0.125) / 0.1573, GetQuantile(remainders, 0.25) / 0.3186,
                GetQuantile(remainders, 0.5) / 0.6745});
  const double leastBend = GetQuantile(bends, 0.1) / 0.7644;
  return noise > leastBend / 2 ? noise : 0;
}

MeshLengths::MeshLengths(const VRKIPolySurface& mesh, const VRKPolyCanonicTolerances& tolerances,
                         bool isExactSet) {
  constexpr double kSmall = 50, kLarge = 2000, kLeastNoise = 0.02;  // millimetres
  const double diagonal = mesh.GetBoundingBox().GetDiagonal();
  unit = std::min(1.0, std::pow(diagonal / kSmall, 1.5));  // small parts are made more finely
  largeUnit = std::max(1.0, diagonal / kLarge);
  noise = 4 * MeasureNoise(mesh);
  if (noise < kLeastNoise * unit) noise = 0;
  flat = Widen(std::min(tolerances._Sag, 0.05 * unit));
  exact = isExactSet ? tolerances._Exact : tolerances._Exact * unit;
}
