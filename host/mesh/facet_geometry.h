#pragma once

#include <algorithm>
#include <array>
#include <cmath>

#include "math/vector.h"

// Unit normal of a triangle from its corner order. Zero when the sides' product is rounding noise beside the
// corners' coordinates, because its direction then means nothing.
inline VRKMathVector VRKFacetNormal(const std::array<VRKMathPoint, 3>& p, double* area = nullptr) {
  const VRKMathVector a = p[1] - p[0], b = p[2] - p[0], c = p[2] - p[1];
  const VRKMathVector product = Cross(a, b);
  const double doubledArea = product.Norm();
  if (area) *area = doubledArea / 2;
  const double longest = std::sqrt(std::max({a.SquareNorm(), b.SquareNorm(), c.SquareNorm()}));
  double largest = 0;
  for (const VRKMathPoint& q : p) largest = std::max({largest, std::abs(q.x), std::abs(q.y), std::abs(q.z)});
  return doubledArea > 1e-15 * longest * largest ? product.Normalized() : VRKMathVector{};
}

// Angle at corner k, radians; by atan2, exact also for needles.
inline double VRKFacetAngle(const std::array<VRKMathPoint, 3>& p, int k) {
  const VRKMathVector a = p[(k + 1) % 3] - p[k], b = p[(k + 2) % 3] - p[k];
  return std::atan2(Cross(a, b).Norm(), Dot(a, b));
}
