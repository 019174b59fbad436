#pragma once

#include <array>

#include "mesh/facet_geometry.h"

// Gradient of the linear function with the given values at the corners; zero on a triangle without area, so
// that a sliver cannot spread what is not a number to its neighbours.
inline VRKMathVector TriangleGradient(const std::array<VRKMathPoint, 3>& p,
                                      const std::array<double, 3>& values) {
  double area = 0;
  const VRKMathVector normal = VRKFacetNormal(p, &area);
  if (normal == VRKMathVector{}) return {};
  const VRKMathVector alongEdges =
      (values[1] - values[0]) * (p[0] - p[2]) + (values[2] - values[0]) * (p[1] - p[0]);
  return Cross(normal, alongEdges) / (2 * area);
}
