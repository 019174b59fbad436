// Steps of the detection that deal with planes.
#include <gtest/gtest.h>

#include "cloud_primitives/plane_detection.h"
#include "cloud_primitives/point_neighborhoods.h"
#include "cloud_primitives/region_growing.h"
#include "cloud_primitives/results.h"
#include "cloud_primitives/version1_steps.h"
#include "support/plants.h"

namespace {

// The order matters: the normals are computed from *run._Graph, so the graph must exist by then.
// Each test calls this before the step it checks.
void Prepare(CloudDetection& run) {
  BuildKDTree(run);
  BuildGraph(run);
  run._Normals = ComputePrincipalNormals(run._Points, *run._Graph);
  PrepareGrowingRegion(run);
}

// A plane scores its area times the squared share that its points cover.
TEST(Planes, ScoreTheAreaThatTheirPointsCover) {
  // The grid spans 2000 x 1000, so a fully covered plane scores 2e6. Without one corner quarter
  // the share is 3/4, and its square, 9/16, brings the score down to 1.125e6.
  for (const auto& [hasQuarter, score] : {std::pair{true, 2e6}, {false, 2e6 * 9 / 16}}) {
    std::vector<VRKMathPoint> grid;
    for (int i = 0; i <= 200; ++i)
      for (int j = 0; j <= 100; ++j)
        if (hasQuarter || i <= 100 || j <= 50) grid.push_back({10.0 * i, 10.0 * j, 0});
    CloudDetection run(grid, VRKGetDefaultTolerance());
    Prepare(run);
    auto& plane = run._Primitives.Insert(std::make_unique<PlanePrimitive>());
    plane._Plane = {{1000, 500, 0}, {0, 0, 1}};
    std::vector<int> content(grid.size());
    for (std::size_t i = 0; i < content.size(); ++i) content[i] = static_cast<int>(i);
    SetContent(run, plane, content);
    ComputeScores(run);
    EXPECT_NEAR(plane._Score, score, 0.07 * score);
  }
}

// What the first planes leave over: both versions make planes of it, the newer one small ones.
TEST(Planes, AreMadeOfPointsThatAreLeftOver) {
  const std::vector<VRKMathPoint> points =
      support::SamplePart(support::Wall{{0, 0, 0}, {1000, 0, 0}, {0, 1000, 300}}, 2000, 0, 1).points;
  CloudDetection old(points, VRKGetDefaultTolerance()), recent(points, VRKGetDefaultTolerance());
  Prepare(old);
  Prepare(recent);
  SegmentationOfUnusedPoints(old);
  DetectPlanesWithNormalsPropagation(recent);

  const auto large = old._Primitives.GetAll<PlanePrimitive>(),
             small = recent._Primitives.GetAll<PlanePrimitive>();
  ASSERT_EQ(large.size(), 1u);
  EXPECT_GT(large[0]->_Content.size(), 1990u);
  // With at most 60 points in a plane, 2000 points need at least 34 planes if none is left out.
  EXPECT_GT(small.size(), 30u);
  for (const auto& planes : {large, small})
    for (const PlanePrimitive* plane : planes) {
      EXPECT_TRUE(plane->_IsLeftOver);
      // The wall's edges (1000, 0, 0) and (0, 1000, 300) have a cross product along (0, -300,
      // 1000). The absolute value accepts a normal to either side, and 0.999 allows about 2.5
      // degrees.
      EXPECT_GT(std::abs(Dot(plane->_Plane.normal, VRKMathVector{0, -300, 1000}.Normalized())), 0.999);
      for (const AbstractPrimitive* neighbor : plane->_Neighbors)
        EXPECT_TRUE(neighbor->_Neighbors.contains(const_cast<PlanePrimitive*>(plane)));
    }
  for (const PlanePrimitive* plane : small) EXPECT_LE(plane->_Content.size(), 60u);
}

// Too curved for a plane of its own, unless the caller names its middle.
TEST(Planes, AreTriedHarderRoundANamedPoint) {
  // 37 points on a sphere of radius 100: the pole, then rings of 6, 12 and 18 points at 15, 30 and
  // 45 degrees from it.
  std::vector<VRKMathPoint> cap{{0, 0, 100}};
  for (int ring = 1; ring <= 3; ++ring)
    for (int i = 0; i < 6 * ring; ++i) {
      const double height = ring * 15 / VRKRadianToDegree, turn = i * VRKPI / (3 * ring);
      cap.push_back({100 * std::sin(height) * std::cos(turn), 100 * std::sin(height) * std::sin(turn),
                     100 * std::cos(height)});
    }
  for (const int option : {0, 1}) {
    CloudDetection run(cap, VRKGetDefaultTolerance());
    Prepare(run);
    // Exact normals, pointing away from the sphere's centre at the origin, replace the estimated
    // ones.
    for (std::size_t i = 0; i < cap.size(); ++i) run._Normals[i] = (cap[i] - VRKMathPoint{}).Normalized();
    run._Option = option;
    DetectPlanesWithNormalsPropagation(run);
    DetectPlaneRoundNamedPoint(run);
    // The option doubles as the expected count: 0 must leave no plane after both steps, 1 exactly
    // one.
    EXPECT_EQ(run._Primitives.GetAll<PlanePrimitive>().size(), static_cast<std::size_t>(option));
  }
}

}  // namespace
