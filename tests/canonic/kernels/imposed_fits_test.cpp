/*
 * Fits cylinders, tori and cones to made-up points, some with part of the form's values imposed,
 * and compares the result with the values the points were built from. Shapes are built in a frame
 * of their own and then placed, so lengths from a fit are divided by the placement's scale before
 * they are compared. The noisy arcs are tallied and only a share must succeed, while the cones
 * must each meet a tight bound. The last test offers two forms to one BestFit and asks which it
 * kept.
 */
#include <gtest/gtest.h>

#include "kernels/form_measure.h"
#include "kernels/imposed_fits.h"
#include "support/placements.h"
#include "support/tally.h"

namespace {

const VRKMathVector kAxis{0, 0, 1};

// The sum of squares alone would draw them in: to 41 of 50, and to 5.8 of 10.
TEST(ImposedFits, KeepTheRadiiOfNoisyArcs) {
  const double degree = VRKPI / 180;
  const std::vector<support::Placement> places = support::GetPlacements(100);
  support::Tally pipes, bends;
  for (std::uint32_t draw = 0; draw < 20; ++draw) {
    const support::Placement& place = places[draw % places.size()];
    const std::vector<VRKMathPoint>
        ofPipe = place.Place(support::WithNoise(support::Tube(50, 100, 40, 40, 60 * degree), 1, draw)).points,
        ofBend =
            place.Place(support::WithNoise(support::Torus(30, 10, 60, 60, 30 * degree), 0.3, draw)).points;
    const VRKMathVector axis = place.Turn(kAxis);
    const auto cylinder =
        FitCylinder(FitPoints(ofPipe), {.axis = axis}, {place.Place({5, 5, 0}), axis, 45 * place.scale});
    ASSERT_TRUE(cylinder);
    pipes.Add(std::abs(cylinder->radius / place.scale - 50) < 1, std::to_string(draw));
    const FitPoints points(ofBend);
    // The bits 1, 2 and 4 impose the axis, the minor and the major radius, so 1 to 7 are all mixes
    // but the empty one. 5 imposes axis and major radius and leaves the minor one free.
    for (int imposed = 1; imposed < 8; ++imposed) {
      ImposedTorus values;
      if ((imposed & 1) != 0) values.axis = axis;
      if ((imposed & 2) != 0) values.minor = 10 * place.scale;
      if ((imposed & 4) != 0) values.major = 30 * place.scale;
      const auto torus =
          FitTorus(points, values, {place.Place({1, 1, 1}), axis, 9 * place.scale, 28 * place.scale});
      ASSERT_TRUE(torus);
      bends.Add(
          std::abs(torus->minor / place.scale - 10) < 0.05 && std::abs(torus->major / place.scale - 30) < 0.5,
          std::to_string(draw) + " imposed " + std::to_string(imposed));
    }
  }
  EXPECT_GE(pipes.GetShare(), 0.8) << pipes.GetMissed();
  EXPECT_GE(bends.GetShare(), 0.7) << bends.GetMissed();
}

// A fan has one ring of vertices and its tip, where squares fade. The start stands amid the points, its axis
// 3 degrees off.
TEST(Cones, AreExactOnFans) {
  for (const support::Placement& place : support::GetPlacements(10))
    for (const double degrees : {30.0, 45.0, 59.0, 70.0})
      for (const double turn : {1.57, 3.14, support::kFullTurn})
        for (const int around : {8, 32})
          for (const int along : {1, 3}) {
            // The half angle at the tip is the given one: 45 degrees make the height 10, 70
            // degrees about 3.64.
            const double height = 10 / std::tan(degrees / VRKRadianToDegree);
            const std::vector<VRKMathPoint> points =
                place.Place(support::Cone(10, 0, height, around, along, turn)).points;
            const FitPoints prepared(points);
            const auto getError = [&](const std::optional<ConeValues>& fit) {
              const auto cone = fit ? Truncate(*fit, points) : std::nullopt;
              // A failed fit counts as an infinite error and so breaks the bound.
              return cone ? MeasureForm(*cone, points, 0).largest / place.scale : VRKMathInfinite;
            };
            const VRKMathPoint centre = prepared.GetCentre();
            const VRKMathVector tilted = place.Turn(VRKMathVector{0.05, 0.02, 1}.Normalized());
            if (along > 1) {  // one ring and the tip hardly fix a free axis
              EXPECT_LT(getError(FitCone(prepared, {centre, tilted, 0.5})), 1e-6)
                  << degrees << ' ' << turn << ' ' << around;
            }
            EXPECT_LT(getError(FitConeAlong(prepared, place.Turn(kAxis), centre, 0.5)), 1e-8)
                << degrees << ' ' << turn << ' ' << around << ' ' << along;
          }
}

// All distances from it round to 0.
TEST(BestFit, IsNoFormThatRanAwayToInfinity) {
  const std::vector<VRKMathPoint> points = support::WithNoise(support::Patch(10, 10, 10, 10), 0.01, 1).points;
  BestFit best(points, 0);
  // Near 1e15 neighbouring doubles lie 0.125 apart, so heights of about 0.01 are lost.
  best.Offer(CylinderValues{{0, 0, -1e15}, {0, 1, 0}, 1e15});
  best.Offer(PlaneValues{{}, kAxis});
  EXPECT_TRUE(Is<PlaneValues>(best.GetForm()));
}

}  // namespace
