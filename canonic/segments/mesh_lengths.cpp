#include "segments/mesh_lengths.h"

#include "kernels/normal_errors.h"
#include "kernels/scale_limit.h"
#include "mesh/facet_geometry.h"
#include "mesh_tools/components.h"
#include "part_surface/exactness.h"
#include "segments/mesh_noise.h"
#include "segments/smooth_noise.h"

namespace {

struct Extent {
  double area = 0;
  // The diagonal of a box, however it is turned: twice the way from the middle of the surface to the vertex
  // that is farthest from it.
  double size = 0;
};

Extent GetExtent(const VRKIPolySurface& mesh, const VRKRawCollint& facets) {
  const VRKMathPoint origin = mesh.GetTrianglePositions(facets[1])[0];
  VRKMathVector sum;
  double area = 0;
  for (const int facet : facets) {
    const std::array<VRKMathPoint, 3> corners = mesh.GetTrianglePositions(facet);
    const double own = VRKFacetDoubledArea(corners).Norm() / 2;
    sum += own * (VRKFacetCentroid(corners) - origin);
    area += own;
  }
  const VRKMathPoint middle = area > 0 ? origin + sum / area : origin;
  double farthest = 0;
  for (const int facet : facets)
    for (const VRKMathPoint& corner : mesh.GetTrianglePositions(facet))
      farthest = std::max(farthest, middle.SquareDistanceTo(corner));
  return {area, 2 * std::sqrt(farthest)};
}

// A face must not depend on how many other bodies are in the mesh.
Extent GetLargestBody(const VRKIPolySurface& mesh) {
  Extent largest;
  for (const VRKRawCollint& body : VRKPolyMeshComponentOper::Run(mesh)) {
    const Extent extent = GetExtent(mesh, body);
    largest = {std::max(largest.area, extent.area), std::max(largest.size, extent.size)};
  }
  return largest;
}

}  // namespace

double GetSizeOfLargestBody(const VRKIPolySurface& mesh) {
  return GetLargestBody(mesh).size;
}

MeshLengths::MeshLengths(const VRKIPolySurface& mesh, const GivenTolerances& given, double leastUnit,
                         double leastDeviation) {
  constexpr double kSmallest = 40;      // one Sag serves bodies from here to the usual size
  constexpr double kLeastNoise = 0.02;  // units
  constexpr double kCloseFit = 0.002;   // units: about the smallest limit
  constexpr double kRounding = 0.01;    // units: the most by which few digits may put corners off
  constexpr double kMostNoise = 0.037;  // of the size; beyond, short waves look like it
  const auto [area, size] = GetLargestBody(mesh);
  areaOfBody = area;
  largeUnit = size / kUsualBody;
  deviation = MeasureVertexNoise(mesh);
  const double largestError = GetLargestError(mesh.GetNbVertices());  // deviations
  smoothDeviation = std::max(leastDeviation, MeasureSmoothNoise(mesh, deviation, areaOfBody));
  // The facets of exact curves look like slight waves, too.
  if (smoothDeviation * largestError < kLeastNoise * largeUnit) smoothDeviation = 0;
  deviation = std::max(deviation, smoothDeviation);
  noise = deviation * largestError;
  // Few decimals put the corners of a small part off as noise does.
  if (const double ofDecimals = GetErrorOfDecimals(mesh); ofDecimals >= kLeastNoise * largeUnit) {
    deviation = std::max(deviation, ofDecimals / kTolerancePerDeviation);
    noise = std::max(noise, ofDecimals);
  }
  // More noise widens the limits themselves.
  const bool isSlight = noise < kLeastNoise * largeUnit;
  const double rounding = std::max(GetCoordinateError(mesh), GetErrorOfSinglePrecision(mesh));
  unit = std::max(isSlight ? std::max({1.0, leastUnit, noise / kCloseFit}) : 1.0, rounding / kRounding);
  unit = std::min(largeUnit, unit);
  if (isSlight) slightDeviation = deviation;
  if (isSlight || noise > kMostNoise * size) noise = deviation = smoothDeviation = 0;
  tolerances = given.GetIn(unit, std::min(size / kSmallest, std::max(1.0, unit)));
  exact = tolerances._Exact;
  tolerances._Exact = Widen(exact);
  flat = Widen(std::min(tolerances._Sag, 0.05 * unit));
  wavy = std::max(3 * flat, 1.5 * GetCoordinateError(mesh, {.fewest = 3}));
}
