#include "polygon/convex_hull.h"

#include <algorithm>
#include <cmath>
#include <numeric>

#include "polygon/exact_arithmetic.h"

namespace {

// Adds to the hull the corners from its last one to the end of the range, turning left only.
template <class Iterator>
void AddChain(std::span<const VRKMathPoint2D> points, Iterator begin, Iterator end, std::vector<int>& hull) {
  const std::size_t start = hull.size();
  for (Iterator i = begin; i != end; ++i) {
    while (hull.size() > start && VRKPolyExactArithmetic::Orient2D(points[hull[hull.size() - 2]],
                                                                   points[hull.back()], points[*i]) <= 0)
      hull.pop_back();
    hull.push_back(*i);
  }
}

}  // namespace

// Andrew 1979: the lower side from left to right, then the upper one back.
std::vector<int> VRKPolyConvexHullOper2D::Run(std::span<const VRKMathPoint2D> points) {
  for (const VRKMathPoint2D& p : points)
    if (!std::isfinite(p.x) || !std::isfinite(p.y)) return {};
  std::vector<int> order(points.size());
  std::iota(order.begin(), order.end(), 0);
  std::sort(order.begin(), order.end(),
            [&](int a, int b) { return points[a] != points[b] ? points[a] < points[b] : a < b; });
  order.erase(std::unique(order.begin(), order.end(), [&](int a, int b) { return points[a] == points[b]; }),
              order.end());
  if (order.size() < 3) return {};

  std::vector<int> hull{order.front()};
  AddChain(points, order.begin() + 1, order.end(), hull);
  AddChain(points, order.rbegin() + 1, order.rend(), hull);
  hull.pop_back();  // the first corner again
  return hull.size() < 3 ? std::vector<int>{} : hull;
}
