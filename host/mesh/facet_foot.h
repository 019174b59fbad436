#pragma once

#include <algorithm>
#include <array>

#include "../math/vector.h"

// The point of a triangle that is nearest to another one, also as weights of the corners.
struct VRKFacetFoot {
  VRKMathPoint point;
  std::array<double, 3> weights{};  // in corner order, sum 1
};

inline VRKFacetFoot VRKFootAtCorner(const std::array<VRKMathPoint, 3>& t, int k) {
  VRKFacetFoot foot{t[k]};
  foot.weights[k] = 1;
  return foot;
}

// The ends of the side from corner k to the next, in an order that follows from their places alone: both
// triangles of a side then compute the same point on it.
inline std::array<int, 2> VRKOrderedEnds(const std::array<VRKMathPoint, 3>& t, int k) {
  const int next = (k + 1) % 3;
  return t[next] < t[k] ? std::array{next, k} : std::array{k, next};
}

inline VRKFacetFoot VRKFootOnSide(const VRKMathPoint& p, const std::array<VRKMathPoint, 3>& t, int k) {
  const auto [from, to] = VRKOrderedEnds(t, k);
  const VRKMathVector side = t[to] - t[from];
  const double along = Dot(p - t[from], side), square = side.SquareNorm();
  if (!(along > 0)) return VRKFootAtCorner(t, from);
  if (along >= square) return VRKFootAtCorner(t, to);
  const double weight = along / square;
  VRKFacetFoot foot{t[from] + weight * side};
  foot.weights[from] = 1 - weight;
  foot.weights[to] = weight;
  return foot;
}

// Asks in whose region p lies: a corner's, a side's or the inside (Ericson 2005, section 5.1.5). Without area
// the regions are rounding noise; there the nearest of the sides counts.
inline VRKFacetFoot VRKFootOnFacet(const VRKMathPoint& p, const std::array<VRKMathPoint, 3>& t) {
  const VRKMathVector ab = t[1] - t[0], ac = t[2] - t[0], ap = p - t[0], bp = p - t[1], cp = p - t[2];
  const double d1 = Dot(ab, ap), d2 = Dot(ac, ap), d3 = Dot(ab, bp), d4 = Dot(ac, bp), d5 = Dot(ab, cp),
               d6 = Dot(ac, cp);
  const double va = d3 * d6 - d5 * d4, vb = d5 * d2 - d1 * d6, vc = d1 * d4 - d3 * d2;
  const double sum = va + vb + vc;
  if (sum > 1e-14 * ab.SquareNorm() * ac.SquareNorm()) {
    if (d1 <= 0 && d2 <= 0) return VRKFootAtCorner(t, 0);
    if (d3 >= 0 && d4 <= d3) return VRKFootAtCorner(t, 1);
    if (d6 >= 0 && d5 <= d6) return VRKFootAtCorner(t, 2);
    if (vc <= 0 && d1 >= 0 && d3 <= 0) return VRKFootOnSide(p, t, 0);
    if (va <= 0 && d4 >= d3 && d5 >= d6) return VRKFootOnSide(p, t, 1);
    if (vb <= 0 && d2 >= 0 && d6 <= 0) return VRKFootOnSide(p, t, 2);
    if (va > 0 && vb > 0 && vc > 0)
      return {t[0] + (vb / sum * ab + vc / sum * ac), {va / sum, vb / sum, vc / sum}};
  }
  const std::array<VRKFacetFoot, 3> feet{VRKFootOnSide(p, t, 0), VRKFootOnSide(p, t, 1),
                                         VRKFootOnSide(p, t, 2)};
  return *std::min_element(feet.begin(), feet.end(), [&](const VRKFacetFoot& a, const VRKFacetFoot& b) {
    return p.SquareDistanceTo(a.point) < p.SquareDistanceTo(b.point);
  });
}
