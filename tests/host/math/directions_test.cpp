/*
 * Checks vectors, planes, lines and boxes with ordinary input and where geometry degenerates:
 * zero, tiny, infinite or NaN lengths, parallel directions, empty boxes. The plane test sends many
 * constructor arguments through one lambda that checks the resulting frame; the others compare
 * with values worked out by hand. The random generator has a fixed seed, so a failure repeats.
 */
#include <gtest/gtest.h>

#include <limits>
#include <random>

#include "math/box.h"
#include "math/plane.h"

namespace {

constexpr double kInfinity = std::numeric_limits<double>::infinity();

VRKMathVector RandomVector(std::mt19937& random, double scale = 1) {
  std::uniform_real_distribution<double> unit(-scale, scale);
  return {unit(random), unit(random), unit(random)};
}

TEST(Vector, MeasuresAnglesOfAnyLength) {
  // The cosine of 0.01 degrees is only 1.5e-8 below 1, so an arccosine of it could miss by about
  // 4e-11 degrees, more than the 1e-11 allowed below.
  const double small = 0.01 / VRKRadianToDegree;
  const struct {
    VRKMathVector a, b;
    double degrees;
  } cases[] = {
      {{1, 0, 0}, {5, 0, 0}, 0},       {{1, 0, 0}, {-1e-60, 0, 0}, 180},
      {{0, 2, 0}, {0, 0, 1e80}, 90},   {{1, 0, 0}, {std::cos(small), std::sin(small), 0}, 0.01},
      {{1, 1, 0}, {1, 0, 0}, 45},      {{0, 0, 0}, {1, 0, 0}, 90},  // no direction agrees with nothing
      {{1e-170, 0, 0}, {1, 0, 0}, 90}, {{kInfinity, 0, 0}, {1, 0, 0}, 90},
  };
  // AngleTo answers in degrees and GetAngleTo in radians; swapping the vectors must not change the
  // angle.
  for (const auto& [a, b, degrees] : cases) {
    EXPECT_NEAR(a.AngleTo(b), degrees, 1e-11) << a << " to " << b;
    EXPECT_NEAR(b.GetAngleTo(a) * VRKRadianToDegree, degrees, 1e-11);
  }
  // The square of 1e-170 underflows to 0, so this vector counts as having no direction, just like
  // the zero, infinite and NaN ones.
  for (const VRKMathVector v : {VRKMathVector{}, {1e-170, 0, 0}, {0, kInfinity, 0}, {0, std::nan(""), 0}})
    EXPECT_EQ(v.Normalized(), VRKMathVector{});
  VRKMathVector v{0, 3, 4};
  EXPECT_EQ(v.Normalize(), 5);
  EXPECT_NEAR(v.Norm(), 1, 1e-15);

  const VRKMathVector up{0, 0, 3}, east{2, 0, 0};
  for (int degrees = 0; degrees < 360; degrees += 15) {
    const double angle = degrees / VRKRadianToDegree;
    EXPECT_NEAR(east.GetAngleTo({std::cos(angle), std::sin(angle), 0}, up), angle, 1e-12);
  }
  // The angle is about -1e-17, and adding a full turn to that rounds to exactly 2 pi. The result
  // must still stay below it.
  EXPECT_LT(east.GetAngleTo({1, -1e-17, 0}, up), 2 * VRKPI);  // a hair before the full turn
}

// Whatever the input, the frame is orthonormal and right-handed, and projecting undoes evaluating.
TEST(Plane, AlwaysHoldsASoundFrame) {
  std::mt19937 random(1);
  const auto expectSound = [&](const VRKMathPlane& plane) {
    const VRKMathVector a = plane.GetFirstDirection(), b = plane.GetSecondDirection(), n = plane.GetNormal();
    EXPECT_NEAR(a.Norm(), 1, 1e-15);
    EXPECT_NEAR(n.Norm(), 1, 1e-15);
    EXPECT_LT((Cross(a, b) - n).Norm(), 1e-15);
    EXPECT_NEAR(Dot(a, b), 0, 1e-15);
    double u = 0, v = 0;
    plane.Project(plane.EvalPoint(3, -4), u, v);
    EXPECT_NEAR(u, 3, 1e-12);
    EXPECT_NEAR(v, -4, 1e-12);
    // The foot of a point off the plane must lie on the plane, and DistanceTo is unsigned: it
    // equals the distance to that foot on either side.
    const VRKMathPoint p = plane.GetOrigin() + RandomVector(random, 10);
    EXPECT_NEAR(plane.DistanceTo(plane.Project(p)), 0, 1e-13);
    EXPECT_NEAR((p - plane.Project(p)).Norm(), plane.DistanceTo(p), 1e-13);
  };
  for (int i = 0; i < 2000; ++i) {
    const VRKMathPoint p{1, 2, 3};
    const VRKMathVector d = RandomVector(random), e = RandomVector(random);
    expectSound({p, d});
    expectSound({p, d, e});
    // From here on the second direction or third point is parallel to the first, or nearly so, and
    // cannot fix the frame reliably by itself.
    expectSound({p, d, -2 * d});
    expectSound({p, d, d + 1e-10 * e});
    expectSound({p, p + d, p + (2 * d + 1e-8 * e)});
    expectSound({p, p + d, p + e});
    expectSound({p, p + d, p + 3 * d});
  }
  for (const VRKMathVector& d : {VRKMathVector{}, {0, 0, 1}, {0, -1, 0}, {1, 1, 1}, {1e-200, 0, 0}}) {
    expectSound({{}, d});
    expectSound({{}, d, {}});
    expectSound({{}, {}, d});
  }
  const VRKMathPlane plane({0, 0, 0}, {0, 0, 5});
  EXPECT_EQ(plane.GetFirstDirection(), (VRKMathVector{1, 0, 0}));
  EXPECT_EQ(plane.GetSecondDirection(), (VRKMathVector{0, 1, 0}));

  VRKMathPlane fromPoints;
  // Seen from the first point, the third is off the line by an angle of 5e-11 here and 5e-8 below;
  // the limit for refusing lies between.
  EXPECT_FALSE(fromPoints.Set({0, 0, 0}, {1, 0, 0}, {2, 1e-10, 0}));
  EXPECT_TRUE(fromPoints.Set({0, 0, 0}, {1, 0, 0}, {2, 1e-7, 0}));
  EXPECT_EQ(fromPoints.GetFirstDirection(), (VRKMathVector{1, 0, 0}));
}

TEST(Line, CountsInItsParameter) {
  VRKMathLine line, other;
  EXPECT_FALSE(line.Set({1, 1, 1}, {1, 1, 1}));
  EXPECT_FALSE(line.Set({1, 1, 1}, {1e200, 0, 0}));  // too long to measure
  EXPECT_EQ(line.EvalPoint(0.5), (VRKMathPoint{1, 1, 1}));
  ASSERT_TRUE(line.Set({1, 0, 0}, {5, 0, 0}));
  EXPECT_EQ(line.GetScale(), 4);
  EXPECT_EQ(line.EvalPoint(0.5), (VRKMathPoint{3, 0, 0}));
  // The parameter counts in lengths of the line: (9 - 1) / 4 = 2.
  EXPECT_EQ(line.Project({9, 7, 0}), 2);
  EXPECT_EQ(line.DistanceTo({9, 3, 4}), 5);

  ASSERT_TRUE(other.Set({3, -1, 0.001}, {3, 1, 0.001}));
  double onOther = 0, onThis = 0;
  // The lines cross at x = 3 with a gap of 0.001. On this line that is (3 - 1) / 4 = 0.5, on the
  // other (0 + 1) / 2 = 0.5.
  ASSERT_EQ(line.Intersect(other, 10, 0.01, onOther, onThis), 1);
  EXPECT_NEAR(onThis, 0.5, 1e-12);
  EXPECT_NEAR(onOther, 0.5, 1e-12);
  EXPECT_EQ(line.Intersect(other, 10, 0.0001, onOther, onThis), 0);  // passes too far off
  EXPECT_EQ(line.Intersect(other, 0.4, 0.01, onOther, onThis), 0);   // out of range
  EXPECT_EQ(line.Intersect(line, 10, 0.01, onOther, onThis), 0);     // parallel
}

TEST(Box, GrowsAndStaysEmpty) {
  VRKMathBox box;
  box.Inflate(5);
  box.AddInside(VRKMathBox());
  EXPECT_TRUE(box.IsEmpty());
  EXPECT_EQ(box.GetDiagonal(), 0);
  EXPECT_FALSE(box.IsContaining({0, 0, 0}, 100));
  EXPECT_FALSE(box.IsIntersecting(VRKMathPlane()));
  box.AddInside(VRKMathPoint{1, 2, 3});
  // A NaN coordinate is skipped while the other two still count, so z stays at 3.
  box.AddInside(VRKMathPoint{0, 5, std::nan("")});
  EXPECT_EQ(box.GetLowLimit(), (VRKMathPoint{0, 2, 3}));
  EXPECT_EQ(box.GetHighLimit(), (VRKMathPoint{1, 5, 3}));
  EXPECT_TRUE(box.IsContaining({1, 5, 3}));
  EXPECT_FALSE(box.IsContaining({1, 5, 3.2}, 0.1));
  EXPECT_TRUE(box.IsIntersecting({{0, 0, 3}, {0, 0, 1}}));
  box.Inflate(1);
  EXPECT_TRUE(box.IsIntersecting({{0, 0, 2}, {0, 0, 1}}));  // touches
  EXPECT_FALSE(box.IsIntersecting({{0, 0, 1.9}, {0, 0, 1}}));
  VRKMathBox2D plan(box);
  EXPECT_TRUE(plan.IsContaining({-1, 1}));
  EXPECT_FALSE(plan.IsContaining({-1.1, 1}));
  EXPECT_TRUE(plan.IsContaining({0, 2}, -0.5));  // well inside
  EXPECT_FALSE(plan.IsContaining({-1, 1}, -0.5));
  // The sides x from -1 to 2 and y from 1 to 6 shrink to 0.2 to 0.8 and 2.2 to 4.8, so something
  // is left.
  plan.Inflate(-1.2);
  EXPECT_EQ(plan.GetLowLimit(), (VRKMathPoint2D{-1 + 1.2, 1 + 1.2}));
  EXPECT_FALSE(plan.IsEmpty());
  EXPECT_TRUE(VRKMathBox2D(VRKMathBox()).IsEmpty());
}

}  // namespace
