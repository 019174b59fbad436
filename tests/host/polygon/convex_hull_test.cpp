/*
 * Checks the convex hull on random and degenerate point sets by testing the properties a hull must
 * have, with exact orientation signs, instead of comparing with stored results.
 */
#include "polygon/convex_hull.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <cmath>
#include <limits>
#include <random>

#include "polygon/exact_arithmetic.h"

namespace {

using Points = std::vector<VRKMathPoint2D>;

TEST(ConvexHull, HoldsEveryPointAndNoMoreCornersThanNeeded) {
  std::mt19937 random(7);
  for (int round = 0; round < 3000; ++round) {
    // Few grid places: many equal points and many on one line. Far away and scaled: rounding in every
    // product.
    std::uniform_int_distribution<int> place(0, 1 + round % 9), count(1, 40);
    const double scale = round % 2 ? 0.1 : 1, shift = round % 3 ? 1e6 : 0;
    Points points(static_cast<std::size_t>(count(random)));
    for (VRKMathPoint2D& p : points) p = {shift + scale * place(random), shift - scale * place(random)};
    const std::vector<int> hull = VRKPolyConvexHullOper2D::Run(points);

    // If all pairs b, c are collinear with the fixed points[0], the whole set lies on one line.
    bool isLine = true;
    for (const VRKMathPoint2D& b : points)
      for (const VRKMathPoint2D& c : points)
        isLine = isLine && VRKPolyExactArithmetic::Orient2D(points[0], b, c) == 0;
    ASSERT_EQ(hull.empty(), isLine);
    for (std::size_t i = 0; i < hull.size(); ++i) {
      const VRKMathPoint2D a = points[hull[i]], b = points[hull[(i + 1) % hull.size()]];
      // Among equal points the hull must name the one with the lowest index.
      ASSERT_EQ(std::find(points.begin(), points.end(), a) - points.begin(), hull[i]);
      ASSERT_LE(points[hull[0]], a);
      // Strictly 1: a corner in the middle of a straight side would give 0 and is not allowed.
      ASSERT_EQ(VRKPolyExactArithmetic::Orient2D(a, b, points[hull[(i + 2) % hull.size()]]), 1);
      for (const VRKMathPoint2D& p : points) ASSERT_GE(VRKPolyExactArithmetic::Orient2D(a, b, p), 0);
    }
  }
}

TEST(ConvexHull, NothingWithoutAnArea) {
  const double nan = std::nan(""), infinite = std::numeric_limits<double>::infinity();
  // A NaN or infinite coordinate gives an empty hull, just like too few points.
  for (const Points& points :
       {Points{}, Points{{1, 2}}, Points{{1, 2}, {3, 4}}, Points{{1, 2}, {1, 2}, {1, 2}},
        Points{{0, 0}, {1, nan}, {1, 0}}, Points{{0, 0}, {infinite, 1}, {1, 0}}})
    EXPECT_TRUE(VRKPolyConvexHullOper2D::Run(points).empty());
}

}  // namespace
