#include "segments/surface_exactness.h"

#include "kernels/algebraic_quadric.h"
#include "kernels/normal_errors.h"
#include "part_surface/surroundings.h"
#include "system/parallel.h"

namespace {

// Whether points lie on a quadric, as cylinders, cones and balls are.
bool LieOnQuadric(std::span<const VRKMathPoint> points, double deviation) {
  constexpr double kExtent = 30;        // of any points, as fits transform them
  constexpr double kFiveDigits = 5e-5;  // of the extent, as files with so many leave it
  const FitPoints set(points);
  const auto quadric = FitAlgebraicQuadric(set);
  if (!quadric) return false;
  double farthest = 0;
  for (const VRKMathPoint& p : points) {
    const Eigen::Vector4d at = ToEigen(set.Transform(p) - VRKMathPoint{}).homogeneous();
    const Eigen::Vector4d halfGradient = *quadric * at;
    farthest = std::max(farthest, std::abs(at.dot(halfGradient)) / (2 * halfGradient.head<3>().norm()));
  }
  return farthest <= std::max(kFiveDigits * kExtent, kTolerancePerDeviation * deviation * set.GetScale());
}

// All triangles of an end may meet in one vertex: two rings round one beside it hold them all.
bool IsBesideFan(const VRKIPolySurface& mesh, int vertex) {
  constexpr std::size_t kMany = 100;  // triangles
  return std::ranges::any_of(mesh.GetFacetNeighborsOfVertex(vertex), [&](int facet) {
    return std::ranges::any_of(mesh.GetTriangle(facet), [&](int corner) {
      return mesh.GetFacetNeighborsOfVertex(corner).size() > kMany;
    });
  });
}

// Where vertices err by as much as their surface bends, they lie on a quadric as well as on any other.
bool BendClearly(std::span<const VRKMathPoint> points, double deviation) {
  constexpr double kClear = 5;  // deviations
  return std::sqrt(InertialFrame_P(points)->variances[2]) > kClear * deviation;
}

enum class Place { Other, Bent, OnForm };  // flat places tell nothing, nor do edges

Place Judge(const VRKIPolySurface& mesh, int vertex, double deviation) {
  constexpr double kSharpEdge = 0.7, kFlat = 1 - 1e-6;  // cosines
  constexpr std::size_t kFewest = 14;                   // a quadric passes through any nine points
  if (IsBesideFan(mesh, vertex)) return Place::Other;
  const Surroundings around(mesh, vertex, 2);
  if (around.points.size() < kFewest || !(around.smallestCosine >= kSharpEdge) ||
      around.smallestCosine >= kFlat || !BendClearly(around.points, deviation))
    return Place::Other;
  return LieOnQuadric(around.points, deviation) ? Place::OnForm : Place::Bent;
}

}  // namespace

bool IsSurfaceExact(const VRKIPolySurface& mesh, double deviation) {
  constexpr int kMostVertices = 1000;
  constexpr double kMany = 0.1;  // many places lie half on a plane beside the round, or on a torus
  const int nbVertices = mesh.GetMaxVertexIndex(), step = 1 + nbVertices / kMostVertices;
  std::vector<Place> places(static_cast<std::size_t>(nbVertices / step));
  VRKParallelFor(0, static_cast<int>(places.size()),
                 [&](int i) { places[i] = Judge(mesh, 1 + i * step, deviation); });
  const auto nbOnForms = std::ranges::count(places, Place::OnForm),
             nbBent = std::ranges::count(places, Place::Bent) + nbOnForms;
  return nbOnForms > 0 && static_cast<double>(nbOnForms) >= kMany * static_cast<double>(nbBent);
}
