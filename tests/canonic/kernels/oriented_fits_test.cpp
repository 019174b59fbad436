/*
 * Fits quadrics, spheres and cones to points with given normals and checks them against closed
 * formulas. The quadric tests first prepare the points as a FitPoints frame, let ComputeConic
 * derive a quadric from frame and normals, and then evaluate curvature or axis with that same
 * frame. Spheres and cones are fitted from points and normals directly. Planes must be refused by
 * both the quadric and the sphere fit.
 */
#include "kernels/oriented_fits.h"

#include <gtest/gtest.h>

#include "support/shapes.h"

namespace {

constexpr VRKMathVector kFar{5000, -3000, 4000};

// Curvatures of an ellipsoid after do Carmo 1976, section 3.3, exercise 21. Points of the equator too: there
// the surface is no graph over z.
TEST(OrientedFits, KnowTheCurvatureOfAnEllipsoid) {
  const double a = 3, b = 2, c = 1;
  std::vector<VRKMathPoint> points;
  std::vector<VRKMathVector> normals;
  for (const VRKMathPoint& u : support::Icosphere(1, 2).points) {
    points.push_back({a * u.x, b * u.y, c * u.z});
    // The gradient of x²/a² + y²/b² + z²/c² at x = a u is 2u/a. It is left at its own length,
    // since unit normals would not be the gradient of a quadric here.
    normals.push_back({2 * u.x / a, 2 * u.y / b, 2 * u.z / c});
  }
  const FitPoints frame(points);
  const auto quadric = ComputeConic(frame, normals);
  ASSERT_TRUE(quadric);
  for (const auto& [x, y, z] : points) {
    // At the tip (3, 0, 0) e is 1/9, which gives a Gaussian curvature of 81/36 = 2.25 and a mean
    // one of 1.875.
    const double e = x * x / std::pow(a, 4) + y * y / std::pow(b, 4) + z * z / std::pow(c, 4);
    const QuadricCurvature curvature = EvalCurvature(*quadric, frame, {x, y, z});
    EXPECT_NEAR(curvature.gaussian * a * a * b * b * c * c * e * e, 1, 1e-10);
    const double mean =
        (a * a + b * b + c * c - x * x - y * y - z * z) / (2 * a * a * b * b * c * c * std::pow(e, 1.5));
    // Outward normals make the mean curvature of a convex body negative, hence the sign.
    EXPECT_NEAR(-curvature.mean / mean, 1, 1e-10);
  }
}

TEST(OrientedFits, KnowBallsBowlsAndCylindersFarFromTheOrigin) {
  const std::vector<VRKMathPoint> ball = support::Moved(support::Icosphere(10, 2), kFar).points;
  const VRKMathPoint centre = VRKMathPoint{} + kFar;
  // Outward normals make a ball of the points, inward ones a bowl; the shape and the sign of the
  // mean curvature change with them, the fitted radius stays positive.
  for (const double side : {1.0, -1.0}) {
    std::vector<VRKMathVector> normals;
    for (const VRKMathPoint& p : ball) normals.push_back(side / 10 * (p - centre));
    const FitPoints frame(ball);
    const auto quadric = ComputeConic(frame, normals);
    ASSERT_TRUE(quadric);
    for (const VRKMathPoint& p : ball) {
      const QuadricCurvature curvature = EvalCurvature(*quadric, frame, p);
      EXPECT_EQ(curvature.shape, side > 0 ? 1 : 9);
      EXPECT_NEAR(curvature.mean, -side / 10, 1e-9);
    }
    const auto sphere = ApproximatePatchBySphere(ball, normals);
    ASSERT_TRUE(sphere);
    EXPECT_NEAR(sphere->radius, 10, 1e-8);
    EXPECT_NEAR(sphere->centre.DistanceTo(centre), 0, 1e-8);
  }

  const support::Shape tube = support::Tube(10, 20, 12, 4, support::kFullTurn / 4);
  std::vector<VRKMathVector> normals;
  // Taken before the move, while the tube's axis is still the z axis; moving without turning
  // leaves normals as they are.
  for (const VRKMathPoint& p : tube.points) normals.push_back({p.x / 10, p.y / 10, 0});
  const std::vector<VRKMathPoint> points = support::Moved(tube, kFar).points;
  const FitPoints frame(points);
  const auto quadric = ComputeConic(frame, normals);
  ASSERT_TRUE(quadric);
  EXPECT_NEAR(std::abs(ComputeCaracteristicOfConic(*quadric, frame).axis.z), 1, 1e-9);
  for (const VRKMathPoint& p : points) {
    const QuadricCurvature curvature = EvalCurvature(*quadric, frame, p);
    EXPECT_EQ(curvature.shape, 3);
    EXPECT_NEAR(curvature.gaussian, 0, 1e-9);
    // The mean of the curvatures −1/10 round the tube and 0 along it.
    EXPECT_NEAR(curvature.mean, -0.05, 1e-9);
  }
}

TEST(OrientedFits, FindTheAxisOfFlatAndSteepCones) {
  for (const double turn : {support::kFullTurn / 2, support::kFullTurn})
    for (int degrees = 10; degrees <= 80; degrees += 10) {
      const double angle = degrees / VRKRadianToDegree;
      const support::Shape cone = support::Cone(10, 4, 6 / std::tan(angle), 24, 4, turn);
      std::vector<VRKMathVector> normals;
      for (const VRKMathPoint& p : cone.points) {
        const double r = std::hypot(p.x, p.y);
        // Square to the slope, which runs inward by sin and up by cos of the half angle, and
        // already of unit length.
        normals.push_back({std::cos(angle) * p.x / r, std::cos(angle) * p.y / r, std::sin(angle)});
      }
      const FitPoints frame(cone.points);
      const auto quadric = ComputeConic(frame, normals);
      ASSERT_TRUE(quadric);
      // Half a cone is only nearly a quadric with unit normals; a fit needs its axis to a few degrees.
      EXPECT_GT(std::abs(ComputeCaracteristicOfConic(*quadric, frame).axis.z), 0.99) << degrees;
      const auto same = ApproximatePatchByCone(cone.points, normals);
      ASSERT_TRUE(same);
      // The radius shrinks from 10 to 4 and would reach 0 at this height: at 45 degrees the cone
      // ends at 6 and its apex lies at 10.
      EXPECT_NEAR(same->apex.DistanceTo({0, 0, 10 / std::tan(angle)}), 0, 1e-9) << degrees;
      // No absolute value here: the axis must point from the body towards the apex.
      EXPECT_NEAR(same->axis.z, 1, 1e-12) << degrees;
      EXPECT_NEAR(same->halfAngle, angle, 1e-9) << degrees;
    }
}

TEST(OrientedFits, RefusePlanesWhereverTheyLie) {
  for (const double scale : {0.0, 0.1, 1.0}) {
    const support::Shape plane =
        support::Moved(support::Turned(support::Patch(10, 20, 6, 6), {1, 2, 3}, 1), scale * kFar);
    const VRKMathVector normal = Cross(plane.points[1] - plane.points[0], plane.points[10] - plane.points[0]);
    const std::vector<VRKMathVector> normals(plane.points.size(), normal.Normalized());
    EXPECT_FALSE(ComputeConic(FitPoints(plane.points), normals));
    EXPECT_FALSE(ApproximatePatchBySphere(plane.points, normals));
  }
}

}  // namespace
