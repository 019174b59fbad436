/*
 * Samples pipes, bends and walls, hands the pipes over as tubes already found, and checks which
 * elbows, couplers and tees DetectPipingJunctions puts between them. SamplePipes numbers the parts
 * by pipe and PipeWork gives the tubes their points by these numbers, so both need the same pipes
 * in the same order. What is appended afterwards has a higher part number and belongs to no
 * primitive, unless a test makes one of it.
 */
#include "cloud_primitives/junctions.h"

#include <gtest/gtest.h>

#include "cloud_primitives/region_fits.h"
#include "cloud_primitives/region_growing.h"
#include "support/plants.h"

namespace {

using support::Bend;
using support::Pipe;
using support::PlantCloud;
using support::SamplePart;
using support::Wall;

// A cloud whose pipes have been found, so that only their junctions are left to find.
struct PipeWork {
  explicit PipeWork(PlantCloud plant, std::span<const Pipe> pipes)
      : cloud(std::move(plant)), run(cloud.points, VRKGetDefaultTolerance()) {
    // The tree and the graph come first, then the preparation, and only then the tubes, which take
    // points of the prepared run.
    BuildKDTree(run);
    BuildGraph(run);
    PrepareGrowingRegion(run);
    for (std::size_t i = 0; i < pipes.size(); ++i) {
      auto& tube = run._Primitives.Insert(std::make_unique<TubePrimitive>());
      std::vector<int> content;
      for (int point = 0; point < run.NbOfVertices(); ++point)
        if (cloud.parts[point] == static_cast<int>(i)) content.push_back(point);
      // Content goes in before geometry. The ends are then set by hand, so that the gaps between
      // pipes are exactly those of the test and do not depend on the noise of the points.
      SetContent(run, tube, content);
      const Pipe& pipe = pipes[i];
      SetGeometry(run, tube, {pipe.end1, (pipe.end2 - pipe.end1).Normalized(), pipe.radius});
      tube._End1 = pipe.end1;
      tube._End2 = pipe.end2;
    }
  }

  // Has to stand before run, which is built from its points: members are initialised in the order
  // of their declaration.
  PlantCloud cloud;
  CloudDetection run;
};

PlantCloud SamplePipes(std::span<const Pipe> pipes) {
  PlantCloud cloud;
  // Pipe i gets the points from 10000 * i on and its index as part number. A part appended after
  // two pipes thus begins at point 20000.
  for (std::size_t i = 0; i < pipes.size(); ++i)
    cloud.Append(SamplePart(pipes[i], 10000, 0.5, static_cast<std::uint32_t>(i), static_cast<int>(i)));
  return cloud;
}

TEST(Junctions, AnElbowFillsTheBendBetweenTwoPipes) {
  constexpr double kRadius = 60;
  for (const double bendRadius : {60.0, 100.0, 180.0}) {
    // The axes are the lines y = -bendRadius and x = bendRadius. Both pipes end at the distance
    // bendRadius from the origin, which is therefore the centre of the bend. With 60 the bend is
    // as narrow as the pipe, and its inner side shrinks to that centre.
    const std::array pipes{Pipe{{-1000, -bendRadius, 0}, {0, -bendRadius, 0}, kRadius},
                           Pipe{{bendRadius, 0, 0}, {bendRadius, 1000, 0}, kRadius}};
    PlantCloud cloud = SamplePipes(pipes);
    const Bend bend{{{0, 0, 0}, {0, -1, 0}, {1, 0, 0}, {0, 0, 1}}, kRadius, bendRadius, VRKPI / 2};
    const int nbBendPoints = 3000;
    cloud.Append(SamplePart(bend, nbBendPoints, 0.5, 9, 2));
    PipeWork work(cloud, pipes);
    DetectPipingJunctions(work.run);

    const auto elbows = work.run._Primitives.GetAll<ElbowPrimitive>();
    ASSERT_EQ(elbows.size(), 1u) << bendRadius;
    const ElbowBetweenCylinderExtremities& elbow = elbows[0]->_Elbow;
    EXPECT_NEAR(elbow.bendRadius, bendRadius, 0.5);
    EXPECT_NEAR(elbow.tubeRadius, kRadius, 1e-9);
    EXPECT_LT(elbow.axis.origin.DistanceTo({0, 0, 0}), 0.7);
    EXPECT_NEAR(elbow.angle, VRKPI / 2, 0.1 / VRKRadianToDegree);
    // More than 2940 of the 3000 points of the bend have to go to the elbow.
    EXPECT_GT(std::ssize(elbows[0]->_Content), 0.98 * nbBendPoints);
    EXPECT_EQ(elbows[0]->_Neighbors.size(), 2u);
  }
}

// The axes are parallel or nearly so: they meet far away, behind the pipes or nowhere.
TEST(Junctions, AnElbowFillsTheBendOfAPipeThatTurnsBack) {
  constexpr double kRadius = 60, kBendRadius = 150;
  for (const double degrees : {160.0, 172.0, 180.0, 190.0}) {
    const double turn = degrees / VRKRadianToDegree;
    const VRKMathVector outwards{-std::cos(turn), -std::sin(turn), 0};  // out of the second pipe
    // The bend starts at (0, -150) and has reached this point after the turn. For 180 degrees it
    // is (0, 150) and outwards is (1, 0, 0), so the second pipe runs back beside the first one.
    const VRKMathPoint end{kBendRadius * std::sin(turn), -kBendRadius * std::cos(turn), 0};
    const std::array pipes{Pipe{{-1000, -kBendRadius, 0}, {0, -kBendRadius, 0}, kRadius},
                           Pipe{end, end - 1000 * outwards, kRadius}};
    PlantCloud cloud = SamplePipes(pipes);
    const int nbBendPoints = 6000;
    cloud.Append(SamplePart(Bend{{{0, 0, 0}, {0, -1, 0}, {1, 0, 0}, {0, 0, 1}}, kRadius, kBendRadius, turn},
                            nbBendPoints, 0.5, 9, 2));
    PipeWork work(cloud, pipes);
    DetectPipingJunctions(work.run);

    const auto elbows = work.run._Primitives.GetAll<ElbowPrimitive>();
    ASSERT_EQ(elbows.size(), 1u) << degrees;
    EXPECT_NEAR(elbows[0]->_Elbow.bendRadius, kBendRadius, 1);
    EXPECT_LT(elbows[0]->_Elbow.axis.origin.DistanceTo({0, 0, 0}), 1);
    EXPECT_NEAR(elbows[0]->_Elbow.angle, turn, 0.1 / VRKRadianToDegree);
    EXPECT_GT(std::ssize(elbows[0]->_Content), 0.98 * nbBendPoints);
  }
}

// An arc between their ends would touch the floor and the wall.
TEST(Junctions, ParallelPipesInTheCornerOfARoomHaveNoElbow) {
  constexpr double kRadius = 60, kApart = 200;
  const std::array pipes{Pipe{{-1000, 0, 0}, {0, 0, 0}, kRadius},
                         Pipe{{-1000, kApart, 0}, {0, kApart, 0}, kRadius}};
  PlantCloud cloud = SamplePipes(pipes);
  // The wall stands at x = 110. A half circle between the pipe ends has the radius 100, so its
  // tube would reach x = 160, through the wall, while its underside lies on the floor at z = -60.
  // Points near such an arc are there, but they are not those of a bend.
  const double wall = kApart / 2 + 10;
  cloud.Append(
      SamplePart(Wall{{-1000, -500, -kRadius}, {1000 + wall, 0, 0}, {0, 1200, 0}}, 40000, 0.5, 8, 2));
  cloud.Append(SamplePart(Wall{{wall, -500, -kRadius}, {0, 1200, 0}, {0, 0, 500}}, 20000, 0.5, 9, 3));
  PipeWork work(cloud, pipes);
  DetectPipingJunctions(work.run);
  EXPECT_TRUE(work.run._Primitives.GetAll<ElbowPrimitive>().empty());
}

// The pipe goes on for some way beyond a branch of the same width.
TEST(Junctions, ABranchNearTheEndOfAPipeMakesNoElbow) {
  // The branch meets the pipe at x = 0, and the pipe ends only at x = 250. The radii 100 and 98
  // are so close that they alone do not rule out an elbow.
  const std::array pipes{Pipe{{-1000, 0, 0}, {250, 0, 0}, 100}, Pipe{{0, 100, 0}, {0, 1000, 0}, 98}};
  PipeWork work(SamplePipes(pipes), pipes);
  DetectPipingJunctions(work.run);
  EXPECT_TRUE(work.run._Primitives.GetAll<ElbowPrimitive>().empty());
}

TEST(Junctions, ACouplerBridgesAGapWithNothingInIt) {
  const std::array pipes{Pipe{{-1000, 0, 0}, {0, 0, 0}, 100}, Pipe{{50, 0, 0}, {1050, 0, 0}, 100}};
  PipeWork work(SamplePipes(pipes), pipes);
  DetectPipingJunctions(work.run);
  const auto couplers = work.run._Primitives.GetAll<CouplerPrimitive>();
  ASSERT_EQ(couplers.size(), 1u);
  // The coupler spans just the gap from x = 0 to x = 50, from one pipe end to the other.
  EXPECT_NEAR(couplers[0]->_End1.DistanceTo(couplers[0]->_End2), 50, 1e-9);
  EXPECT_EQ(couplers[0]->_Radius, 100);

  // A wall between the pipes.
  PlantCloud cloud = SamplePipes(pipes);
  cloud.Append(SamplePart(Wall{{25, -500, -500}, {0, 1000, 0}, {0, 0, 1000}}, 5000, 0.5, 8, 2));
  PipeWork parted(cloud, pipes);
  auto& wall = parted.run._Primitives.Insert(std::make_unique<PlanePrimitive>());
  std::vector<int> content;
  // These are the points of the wall, behind twice 10000 points of the pipes. Here they get an
  // owner, a plane that crosses the gap at half its width.
  for (int point = 20000; point < 25000; ++point) content.push_back(point);
  SetContent(parted.run, wall, content);
  DetectPipingJunctions(parted.run);
  EXPECT_TRUE(parted.run._Primitives.GetAll<CouplerPrimitive>().empty());
}

TEST(Junctions, ABranchTurnsACouplerIntoATee) {
  // The gap runs from 0 to 300. A branch of radius 80 at 150 covers 70 to 230 and fits in; at 20
  // it covers -60 to 100 and overlaps the first pipe, so the coupler stays a coupler.
  for (const auto& [place, isTee] : {std::pair{150.0, true}, {20.0, false}}) {
    const std::array pipes{Pipe{{-1000, 0, 0}, {0, 0, 0}, 100}, Pipe{{300, 0, 0}, {1300, 0, 0}, 100},
                           Pipe{{place, 1200, 0}, {place, 150, 0}, 80}};
    PipeWork work(SamplePipes(pipes), pipes);
    DetectPipingJunctions(work.run);
    const auto tees = work.run._Primitives.GetAll<TeePrimitive>();
    EXPECT_EQ(tees.size(), isTee ? 1u : 0u);
    EXPECT_EQ(work.run._Primitives.GetAll<CouplerPrimitive>().size(), isTee ? 0u : 1u);
    if (!isTee) continue;
    // The foot lies on the axis of the main pipes, not at the end of the branch, which stops at y
    // = 150.
    EXPECT_LT(tees[0]->_BranchFoot.DistanceTo({150, 0, 0}), 1);
    EXPECT_EQ(tees[0]->_MainRadius, 100);
    EXPECT_EQ(tees[0]->_BranchRadius, 80);
  }
}

}  // namespace
