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

// Whether a triangle is more than a line, whatever the unit of length: its doubled area is compared with the
// square of its longest side.
inline bool VRKFacetHasArea(const std::array<VRKMathPoint, 3>& p, const VRKTolerance& tolerance) {
  const VRKMathVector a = p[1] - p[0], b = p[2] - p[0], c = p[2] - p[1];
  const double longestSquare = std::max({a.SquareNorm(), b.SquareNorm(), c.SquareNorm()});
  return Cross(a, b).Norm() > tolerance.GetDegeneracyEpsilon() * longestSquare;
}

inline VRKMathPoint VRKFacetCentroid(const std::array<VRKMathPoint, 3>& p) {
  return p[0] + ((p[1] - p[0]) + (p[2] - p[0])) / 3;
}

// Squared length of the longest median: the size of a triangle, whatever its shape.
inline double VRKFacetSquaredMedian(const std::array<VRKMathPoint, 3>& p) {
  double longest = 0;
  for (int k = 0; k < 3; ++k)
    longest = std::max(longest, p[k].SquareDistanceTo(Lerp(p[(k + 1) % 3], p[(k + 2) % 3], 0.5)));
  return longest;
}

// The corner (0, 1 or 2) at which a triangle has a vertex, −1 when it has not.
inline int VRKFacetCorner(const std::array<int, 3>& corners, int vertex) {
  return corners[0] == vertex ? 0 : corners[1] == vertex ? 1 : corners[2] == vertex ? 2 : -1;
}

// The vertex of a triangle that is neither a nor b; b when there is none.
inline int VRKFacetThirdVertex(const std::array<int, 3>& corners, int a, int b) {
  for (const int corner : corners)
    if (corner != a && corner != b) return corner;
  return b;
}

// Angle at corner k, radians; by atan2, exact also for needles.
inline double VRKFacetAngle(const std::array<VRKMathPoint, 3>& p, int k) {
  const VRKMathVector a = p[(k + 1) % 3] - p[k], b = p[(k + 2) % 3] - p[k];
  return std::atan2(Cross(a, b).Norm(), Dot(a, b));
}
