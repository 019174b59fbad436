/*
 * Checks that IsPieceOfBend tells a short straight pipe from a short piece of a bend of the same
 * radius, given half of the surface and correlated noise. CountBends makes 100 seeded clouds and
 * returns how many are taken for bends; the test allows at most 5 for the pipe and wants at least
 * 98 for each bend.
 */
#include "cloud_primitives/bend_pieces.h"

#include <gtest/gtest.h>

#include <numeric>
#include <random>

#include "support/plants.h"

namespace {

constexpr double kRadius = 40, kTolerance = 3;

// How many of 100 clouds are taken for pieces of a bend. Their noise is what a depth camera has: half of it
// is shared by neighbouring points.
int CountBends(const support::PlantPart& part, const CylinderValues& cylinder) {
  int nbBends = 0;
  for (std::uint32_t seed = 1; seed <= 100; ++seed) {
    std::mt19937 random(seed);
    std::normal_distribution<double> normal;
    std::vector<std::pair<VRKMathVector, double>> waves(40);
    for (auto& [frequency, phase] : waves) {
      frequency =
          0.15 * VRKMathVector{normal(random), normal(random), normal(random)};  // radians a millimetre
      phase = 10 * normal(random);
    }
    support::PlantCloud cloud = support::SamplePart(part, 6000, 0.5, seed);
    std::erase_if(cloud.points, [](const VRKMathPoint& p) { return p.y > 0; });
    for (VRKMathPoint& p : cloud.points) {
      double height = 0;
      for (const auto& [frequency, phase] : waves)
        height += std::sin(Dot(frequency, p - VRKMathPoint{}) + phase);
      const VRKMathVector outwards = p - cylinder.point;
      // The part along the axis is taken off, so noise moves a point straight towards the axis or
      // away from it. Forty sines of random phase have a variance of 40 / 2 = 20; dividing by its
      // root leaves a deviation of 1.1.
      p += height * 1.1 / std::sqrt(20) *
           (outwards - Dot(outwards, cylinder.axis) * cylinder.axis).Normalized();
    }
    CloudDetection run(cloud.points, VRKGetDefaultTolerance());
    run._ParamToleranceOnVertices = kTolerance;
    std::vector<int> points(cloud.points.size());
    std::iota(points.begin(), points.end(), 0);
    nbBends += IsPieceOfBend(run, points, cylinder);
  }
  return nbBends;
}

TEST(BendPieces, AreToldFromTinsThatADepthCameraSees) {
  const CylinderValues cylinder{{0, 0, 0}, {0, 0, 1}, kRadius};
  EXPECT_LE(CountBends(support::Pipe{{0, 0, -40}, {0, 0, 40}, kRadius}, cylinder), 5);
  for (const double bendRadius : {3 * kRadius, 6 * kRadius}) {
    // Like the pipe, the bend is 80 long on its centre line: 80 / 120 gives 0.67 radians for the
    // tighter one.
    const double angle = 80 / bendRadius;
    const VRKMathVector first{std::cos(angle / 2), 0, -std::sin(angle / 2)};
    const VRKMathVector second{std::sin(angle / 2), 0, std::cos(angle / 2)};
    const support::Bend bend{
        {{-bendRadius, 0, 0}, first, second, Cross(first, second)}, kRadius, bendRadius, angle};
    EXPECT_GE(CountBends(bend, cylinder), 98) << bendRadius;
  }
}

}  // namespace
