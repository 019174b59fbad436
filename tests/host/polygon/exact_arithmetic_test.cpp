/*
 * Checks the sign of the orientation determinant on almost collinear points, whose true sign is
 * known from integer arithmetic.
 */
#include "polygon/exact_arithmetic.h"

#include <gtest/gtest.h>

#include <cmath>
#include <random>

namespace {

TEST(ExactArithmetic, TellsTheSideOfAlmostCollinearPoints) {
  std::mt19937_64 random(1);
  int nbOnLine = 0;
  for (int i = 0; i < 200000; ++i) {
    // Signed integers of the given width: 20 bits give -524288 to 524287.
    const auto number = [&](int bits) {
      return static_cast<long long>(random() >> (64 - bits)) - (1LL << (bits - 1));
    };
    // These widths keep all coordinates below 2^53, so their conversion to double is exact.
    const long long ax = number(50), ay = number(50), dx = number(24), dy = number(24);
    const long long s = number(20), t = number(20), ex = i % 3 - 1, ey = i % 5 == 0;
    const long long bx = ax + s * dx, by = ay + s * dy, cx = ax + t * dx + ex, cy = ay + t * dy + ey;
    // b = a + s d, c = a + t d + e: the determinant is s (d × e), whatever a and t.
    const long long determinant = s * (dx * ey - dy * ex);
    const int expected = (determinant > 0) - (determinant < 0);
    nbOnLine += expected == 0;
    // A power of two changes only the exponent, so the scaled points keep the exact sign.
    const double scale = std::ldexp(1.0, i % 800 - 400);
    const VRKMathPoint2D a{scale * static_cast<double>(ax), scale * static_cast<double>(ay)},
        b{scale * static_cast<double>(bx), scale * static_cast<double>(by)},
        c{scale * static_cast<double>(cx), scale * static_cast<double>(cy)};
    ASSERT_EQ(VRKPolyExactArithmetic::Orient2D(a, b, c), expected);
    // Rotating the points keeps the sign, swapping two reverses it.
    ASSERT_EQ(VRKPolyExactArithmetic::Orient2D(b, c, a), expected);
    ASSERT_EQ(VRKPolyExactArithmetic::Orient2D(b, a, c), -expected);
  }
  EXPECT_GT(nbOnLine, 1000);
}

}  // namespace
