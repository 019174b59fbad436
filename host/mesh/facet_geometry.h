#pragma once

#include <algorithm>
#include <array>
#include <cmath>

#include "../math/vector.h"

// Along the normal that a triangle has from its corner order; as long as its area doubled.
inline VRKMathVector VRKFacetDoubledArea(const std::array<VRKMathPoint, 3>& p) {
  return Cross(p[1] - p[0], p[2] - p[0]);
}

// Whether a triangle is more than a line: its doubled area must exceed a share of the square of its longest
// side, whatever the unit of length, and the rounding of its corners' coordinates.
inline bool VRKFacetHasArea(const std::array<VRKMathPoint, 3>& p,
                            const VRKTolerance& tolerance = VRKGetDefaultTolerance()) {
  const VRKMathVector a = p[1] - p[0], b = p[2] - p[0], c = p[2] - p[1];
  const double longest = std::sqrt(std::max({a.SquareNorm(), b.SquareNorm(), c.SquareNorm()}));
  double largest = 0;  // coordinate
  for (const VRKMathPoint& q : p) largest = std::max({largest, std::abs(q.x), std::abs(q.y), std::abs(q.z)});
  return Cross(a, b).Norm() > longest * std::max(tolerance.GetDegeneracyEpsilon() * longest, 1e-15 * largest);
}

// Unit normal of a triangle from its corner order. Zero without area, because its direction then means
// nothing.
inline VRKMathVector VRKFacetNormal(const std::array<VRKMathPoint, 3>& p, double* area = nullptr) {
  const VRKMathVector product = VRKFacetDoubledArea(p);
  if (area) *area = product.Norm() / 2;
  return VRKFacetHasArea(p) ? product.Normalized() : VRKMathVector{};
}

// Whether triangles face against the first of them by most of their area, given the area that faces like it
// less the rest. Where both halves are as large, the first one decides and not the rounding of corners.
inline bool VRKMostFacesAgainst(double facingAlike, double area) {
  constexpr double kAsLarge = 1e-3;  // of the area
  return facingAlike < -kAsLarge * area;
}

inline VRKMathPoint VRKFacetCentroid(const std::array<VRKMathPoint, 3>& p) {
  return p[0] + ((p[1] - p[0]) + (p[2] - p[0])) / 3;
}

inline double VRKFacetSmallestHeight(const std::array<VRKMathPoint, 3>& p) {
  const double longest = std::max({p[0].DistanceTo(p[1]), p[1].DistanceTo(p[2]), p[2].DistanceTo(p[0])});
  return longest > 0 ? VRKFacetDoubledArea(p).Norm() / longest : 0;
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
