#include "segments/mesh_lengths.h"

#include "mesh/facet_geometry.h"
#include "mesh_tools/components.h"
#include "segments/mesh_noise.h"

namespace {

// The diagonal of a box, however it is turned: twice the way from the middle of the surface to the vertex
// that is farthest from it.
double GetSize(const VRKIPolySurface& mesh, const VRKRawCollint& facets) {
  const VRKMathPoint origin = mesh.GetTrianglePositions(facets[1])[0];
  VRKMathVector sum;
  double area = 0;
  for (const int facet : facets) {
    const std::array<VRKMathPoint, 3> corners = mesh.GetTrianglePositions(facet);
    const double own = Cross(corners[1] - corners[0], corners[2] - corners[0]).Norm();
    sum += own * (VRKFacetCentroid(corners) - origin);
    area += own;
  }
  const VRKMathPoint middle = area > 0 ? origin + sum / area : origin;
  double farthest = 0;
  for (const int facet : facets)
    for (const VRKMathPoint& corner : mesh.GetTrianglePositions(facet))
      farthest = std::max(farthest, middle.SquareDistanceTo(corner));
  return 2 * std::sqrt(farthest);
}

// A face must not depend on how many other bodies are in the mesh.
double GetSizeOfLargestBody(const VRKIPolySurface& mesh) {
  double largest = 0;
  for (const VRKRawCollint& body : VRKPolyMeshComponentOper::Run(mesh))
    largest = std::max(largest, GetSize(mesh, body));
  return largest;
}

}  // namespace

MeshLengths::MeshLengths(const VRKIPolySurface& mesh, const VRKPolyCanonicTolerances& tolerances,
                         bool isExactSet) {
  constexpr double kUsual = 180;        // millimetres
  constexpr double kLeastNoise = 0.02;  // units
  constexpr double kMostNoise = 0.035;  // of the size; beyond, short waves look like it
  const double size = GetSizeOfLargestBody(mesh);
  largeUnit = size / kUsual;
  unit = std::min(1.0, largeUnit);
  noise = kNoisePerDeviation * MeasureNoise(mesh);
  if (noise < kLeastNoise * unit || noise > kMostNoise * size) noise = 0;
  flat = Widen(std::min(tolerances._Sag, 0.05 * unit));
  exact = isExactSet ? tolerances._Exact : tolerances._Exact * unit;
}
