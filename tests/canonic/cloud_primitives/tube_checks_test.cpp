/*
 * Runs the whole detector on sampled plants and compares only the radii of the tubes it reports.
 * One helper configures the detector, runs it and gathers the radii, so each scene is judged by
 * the same settings in versions 0, 1 and 2. One test holds pipes close to walls or to each other
 * and expects each of them; the other holds shapes without pipes and expects an empty list.
 */
#include <gtest/gtest.h>

#include <random>

#include "VRKPolyDetectPrimitivesInCloud.h"
#include "support/messages.h"
#include "support/plants.h"

namespace {

using Detector = VRKPolyDetectPrimitivesInCloud;
using support::Pipe;
using support::PlantPart;
using support::Wall;

std::vector<double> FindRadii(std::span<const VRKMathPoint> points, int version) {
  Detector detector(points);
  detector.SetSearchMode(Detector::Planes | Detector::Tubes);
  detector.Setversion(version, 0);
  detector.SetToleranceOnVertices(1.5);
  detector.SetMinRadius(20);
  detector.SetMinPrimitiveNbrPoints(300);
  // EXPECT rather than ASSERT, since the fatal macros of GoogleTest need a function that returns
  // void.
  EXPECT_EQ(detector.Run(), S_OK);
  std::vector<double> radii;
  for (int i = 1; i <= detector.GetNbPrimitives(); ++i) {
    if (detector.GetPrimitiveType(i) != Detector::Tube) continue;
    VRKMathPoint end1, end2;
    // Primitives are numbered from 1. The call writes the radius straight into the element that
    // emplace_back has just added; the two ends are required by the call but not compared.
    detector.GetTubePrimitive(i, end1, end2, radii.emplace_back());
  }
  return radii;
}

// Computed clouds have points on all sides, also where a pipe all but touches others.
TEST(TubeChecks, FindPipesThatHardlyStandOff) {
  const support::Messages messages;
  constexpr double kRadius = 110;
  const auto at = [](double y, double z) { return Pipe{{300, y, z}, {1800, y, z}, kRadius}; };
  for (const double gap : {2, 5, 10}) {
    const double away = kRadius + gap;
    // In the corner the pipe keeps the gap to both walls. In the heap the axes form a triangle
    // with sides of 2 * away, so the surfaces are two gaps apart: for a gap of 2 the axes are 224
    // apart and the surfaces 4.
    const std::vector<PlantPart> corner{at(away, away), Wall{{0, 0, 0}, {2000, 0, 0}, {0, 1500, 0}},
                                        Wall{{0, 0, 0}, {2000, 0, 0}, {0, 0, 1000}}},
        heap{at(0, kRadius), at(2 * away, kRadius), at(away, kRadius + away * std::sqrt(3.))};
    for (const auto& [plant, nbPipes] : {std::pair{&corner, 1u}, {&heap, 3u}})
      for (const int version : {0, 1, 2}) {
        const auto radii = FindRadii(support::SamplePlant(*plant, 6000, 0.5, 1).points, version);
        EXPECT_EQ(radii.size(), nbPipes) << gap << ' ' << version;
        for (const double radius : radii) EXPECT_NEAR(radius, kRadius, 0.5);
      }
  }
}

// Cylinders go all round in square posts and in the crown of a tree as well.
TEST(TubeChecks, FindNoPipesInPostsAndTrees) {
  const support::Messages messages;
  const VRKMathVector up{0, 0, 1500};
  std::vector<PlantPart> posts;
  for (const double side : {80., 150., 300.}) {
    const VRKMathPoint a{10 * side, 0, 0}, c = a + VRKMathVector{side, side, 0};
    // Two walls start at corner a and two at the opposite corner c, which closes the square. The
    // posts begin at x = 800, 1500 and 3000, so they do not overlap.
    posts.insert(posts.end(), {Wall{a, {side, 0, 0}, up}, Wall{a, {0, side, 0}, up},
                               Wall{c, {-side, 0, 0}, up}, Wall{c, {0, -side, 0}, up}});
  }
  std::mt19937 generator(1);
  std::uniform_real_distribution<double> place(0, 400);
  std::vector<VRKMathPoint> crown(15000);
  for (VRKMathPoint& p : crown) p = {place(generator), place(generator), place(generator)};
  for (const int version : {0, 1, 2}) {
    EXPECT_TRUE(FindRadii(support::SamplePlant(posts, 6000, 0.5, 1).points, version).empty()) << version;
    EXPECT_TRUE(FindRadii(crown, version).empty()) << version;
  }
}

}  // namespace
