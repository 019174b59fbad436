#pragma once

#include <span>
#include <vector>

#include "../math/vector.h"
#include "../system/export.h"

// Convex hull of points in the plane. Exact: no tolerance decides which points are corners. O(n log n).
struct VRK_EXPORT VRKPolyConvexHullOper2D {
  // Numbers of the corners (places in the span, from 0), counter-clockwise from the lowest x, of these the
  // lowest y. Points on a side are left out; of equal points the first counts. Empty when all points lie on
  // one line or a coordinate is not finite.
  static std::vector<int> Run(std::span<const VRKMathPoint2D> points);
};
