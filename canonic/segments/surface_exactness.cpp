#include "segments/surface_exactness.h"

#include "kernels/algebraic_quadric.h"
#include "kernels/form_measure.h"
#include "kernels/normal_errors.h"
#include "mesh/facet_geometry.h"
#include "part_surface/exactness.h"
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

// So many vertices tell it, in steps over all.
template <class T, class Judge>
std::vector<T> JudgeVertices(const VRKIPolySurface& mesh, Judge&& judge) {
  constexpr int kMostVertices = 1000;
  const int nbVertices = mesh.GetMaxVertexIndex(), step = 1 + nbVertices / kMostVertices;
  std::vector<T> places(static_cast<std::size_t>(nbVertices / step));
  VRKParallelFor(0, static_cast<int>(places.size()), [&](int i) { places[i] = judge(1 + i * step); });
  return places;
}

bool LiesOnForms(const VRKIPolySurface& mesh, double deviation) {
  constexpr double kMany = 0.1;  // many places lie half on a plane beside the round, or on a torus
  const auto places = JudgeVertices<Place>(mesh, [&](int vertex) { return Judge(mesh, vertex, deviation); });
  const auto nbOnForms = std::ranges::count(places, Place::OnForm),
             nbBent = std::ranges::count(places, Place::Bent) + nbOnForms;
  return nbOnForms > 0 && static_cast<double>(nbOnForms) >= kMany * static_cast<double>(nbBent);
}

// Whether most triangles round a vertex lie in one plane with the next one: between flat faces they do also
// where these meet, on a scan nowhere.
bool IsBetweenFlats(const VRKIPolySurface& mesh, int vertex, double rounding) {
  constexpr double kSumOfFour = 2;  // errors, but for one in 370
  int nbFolds = 0, nbFlat = 0;
  for (const int facet : mesh.GetFacetNeighborsOfVertex(vertex)) {
    const std::array<VRKMathPoint, 3> corners = mesh.GetTrianglePositions(facet);
    const PlaneValues plane{corners[0], VRKFacetNormal(corners)};
    for (const int next : mesh.GetTriangleNeighbors(facet)) {
      if (next == 0 || std::ranges::count(mesh.GetTriangle(next), vertex) == 0) continue;
      ++nbFolds;
      nbFlat += GetLargestDistance(plane, mesh.GetTrianglePositions(next)) <= kSumOfFour * rounding;
    }
  }
  return 2 * nbFlat > nbFolds;
}

enum class Level { Other, Uneven, Flat };

// A scan may stand on the plane where it was cut, but is uneven in most other places: if gently, neighbouring
// triangles leave a plane by about a third of what all of them do. Parts of flat faces that meet in blunt
// edges have hardly any such places.
bool HasExactFlats(const VRKIPolySurface& mesh) {
  constexpr double kMany = 0.1;    // of all places
  constexpr double kClearly = 20;  // times the rounding
  const double rounding = std::max(GetRoundingOfCorners(mesh), GetErrorOfDecimals(mesh));
  const auto places = JudgeVertices<Level>(mesh, [&](int vertex) {
    if (IsBesideFan(mesh, vertex)) return Level::Other;
    const std::vector<VRKMathPoint> points = Surroundings(mesh, vertex, 2).points;
    const auto frame = InertialFrame_P(points);
    if (points.size() < 3) return Level::Other;  // it has no triangles
    const double farthest = GetLargestDistance(PlaneValues{frame->centroid, frame->axes[2]}, points);
    if (farthest <= rounding) return Level::Flat;
    const bool isEdge = farthest > kClearly * rounding && IsBetweenFlats(mesh, vertex, rounding);
    return isEdge ? Level::Other : Level::Uneven;
  });
  const auto nbFlat = std::ranges::count(places, Level::Flat),
             nbUneven = std::ranges::count(places, Level::Uneven);
  return static_cast<double>(nbFlat) >= kMany * static_cast<double>(places.size()) && 2 * nbUneven <= nbFlat;
}

}  // namespace

bool IsSurfaceExact(const VRKIPolySurface& mesh, double deviation) {
  return HasExactFlats(mesh) || LiesOnForms(mesh, deviation);
}
