/*
 * Checks the octree itself: the size of its root cube, the rules that end a subdivision, the
 * direction tables and the cursors that walk between nodes. Most expected values follow from a few
 * points whose cubes can be worked out by hand. A cursor works on the nodes of the tree itself, so
 * replacing a node through it changes the tree. The last test asks that points that coincide or
 * have no finite place still end in the tree exactly once.
 */
#include "VRKPolyPointsOctree.h"

#include <gtest/gtest.h>

#include <cmath>

#include "support/shapes.h"

namespace {

using support::NumberFrom1;
using Octree = VRKPolyPointsOctree;

// Corner to corner of a cube of edge 8: leaves of one point each, at different depths.
const std::vector<VRKMathPoint> kPoints{{0, 0, 0}, {8, 8, 8}, {1, 1, 1}, {4, 0, 0}, {0, 4, 0}, {0, 0, 4}};

TEST(PointsOctree, RootCubeFollowsTheSmallestLeaf) {
  // With a minimum size the edge is that size doubled until it spans the cloud: 0.1 doubled seven
  // times is 12.8, enough for 10. Without one it is the largest extent, and a single point or none
  // gets the minimum.
  const std::vector<VRKMathPoint> spanning{{1, 2, 3}, {11, 4, 5}}, one{{5, 5, 5}};
  const struct {
    const std::vector<VRKMathPoint>& points;
    double minSize, edge;
  } cases[] = {{spanning, 0.1, 12.8}, {spanning, 0, 10}, {one, 0.25, 0.25}, {{}, 1, 1}};
  for (const auto& [points, minSize, edge] : cases) {
    Octree octree;
    octree.Build(NumberFrom1(points.size()), points,
                 {._LeafMaxPntCount = 1, ._LeafMinSize = minSize, ._Mode = 3});
    EXPECT_DOUBLE_EQ(2 * octree.RootSize(), edge);
    const VRKMathPoint low = points.empty() ? VRKMathPoint{} : points.front();
    // The origin is the centre of the cube. Its low side stays at the lowest point, so growth goes
    // to the high side.
    EXPECT_NEAR((octree.RootOrigin() - low).x, edge / 2, 1e-12);
  }
}

TEST(PointsOctree, LeafRules) {
  std::vector<VRKMathPoint> line;  // 64 points, one a unit
  for (int i = 0; i < 64; ++i) line.push_back({i + 0.5, 0, 0});
  // The sizes act on half the edge of a cube. In the fourth case the root of edge 64 is halved to
  // 32, 16, 8, 4 and 2, where half the edge is the minimum of 1: 6 levels and 32 leaves of 2
  // points. Mode 9 does not split at all.
  const struct {
    Octree::Strategy strategy;
    std::uint64_t leaves, fewest, most;
    int height;
  } cases[] = {
      {{._LeafMaxPntCount = 64, ._LeafMinSize = 0, ._Mode = 3}, 1, 64, 64, 1},
      {{._LeafMaxPntCount = 10, ._LeafMinSize = 0, ._Mode = 3}, 8, 8, 8, 4},
      {{._LeafMaxPntCount = 10, ._LeafMinSize = 16, ._Mode = 1}, 2, 32, 32, 2},
      {{._LeafMaxPntCount = 10, ._LeafMinSize = 1, ._Mode = 2}, 32, 2, 2, 6},
      {{._LeafMaxPntCount = 64, ._LeafMinSize = 0, ._LeafMaxSize = 20, ._Mode = 0}, 2, 32, 32, 2},
      {{._LeafMaxPntCount = 1, ._LeafMinSize = 0, ._Mode = 9}, 1, 64, 64, 1},
  };
  for (const auto& [strategy, leaves, fewest, most, height] : cases) {
    Octree octree;
    octree.Build(NumberFrom1(line.size()), line, strategy);
    const Octree::Info& info = octree.GetInfo();
    EXPECT_EQ(info.LeafCount(), leaves) << strategy._Mode;
    EXPECT_EQ(info.LeafMinPntCount(), fewest) << strategy._Mode;
    EXPECT_EQ(info.LeafMaxPntCount(), most) << strategy._Mode;
    EXPECT_EQ(info.Height(), height) << strategy._Mode;
  }
}

TEST(PointsOctree, NeighborTablesAgreeWithStepsBetweenCubes) {
  // NeighType is 0 when the neighbour has the same father and positive when it lies beyond;
  // FatherDir then tells the direction from the father to the neighbour's father.
  EXPECT_EQ(Octree::NeighType(0, 25), 3);
  EXPECT_EQ(Octree::NeighType(7, 25), 0);
  EXPECT_EQ(Octree::FatherDir(1, 18), 5);
  const auto offsetOf = [](Octree::Position position) {
    return Octree::CalcChildOri(position, {}, 0.5) - VRKMathPoint{};
  };
  std::array<VRKMathVector, Octree::NbDir>
      steps;  // every direction seen from the child that it does not leave
  for (int direction = 0; direction < Octree::NbDir; ++direction)
    for (int position = 0; position < Octree::NbPos; ++position)
      if (Octree::NeighType(position, direction) == 0)
        steps[direction] = offsetOf(Octree::NeighPos(position, direction)) - offsetOf(position);
  for (int direction = 0; direction < Octree::NbDir; ++direction)
    for (int position = 0; position < Octree::NbPos; ++position) {
      // Child to neighbour = father to its neighbour (2 units a step) and the change of position.
      const bool leaves = Octree::NeighType(position, direction) > 0;
      // On one axis, with child centres at -h and h, a step is 2h and a step between fathers 4h:
      // leaving from h reaches 3h = 4h - h.
      const VRKMathVector father =
          leaves ? 2.0 * steps[Octree::FatherDir(position, direction)] : VRKMathVector{};
      EXPECT_EQ(offsetOf(position) + steps[direction],
                father + offsetOf(Octree::NeighPos(position, direction)));
    }
}

TEST(PointsOctree, CursorsMoveAndComeBack) {
  Octree octree;
  octree.Build(NumberFrom1(kPoints.size()), kPoints, {._LeafMaxPntCount = 1, ._LeafMinSize = 0, ._Mode = 3});
  for (int point = 1; point <= std::ssize(kPoints); ++point) {
    VRKRawCollint found;
    EXPECT_TRUE(Octree::NodeWalker(octree).GoToLeaf(kPoints[point - 1], found));
    EXPECT_EQ(found, VRKRawCollint{point});
  }

  Octree::BranchRunner runner(octree);
  EXPECT_FALSE(runner.GoToFather());
  ASSERT_TRUE(runner.GoToLeaf(kPoints[2]));  // (1, 1, 1): one level below (0, 0, 0)'s father
  EXPECT_FALSE(runner.GoToChild(0));
  const double size = runner.GetSize();
  ASSERT_TRUE(runner.GoToBrother(0));
  EXPECT_EQ(runner.CurNode()->GetPointNumber(1), 1);
  EXPECT_EQ(runner.GetSize(), size);
  EXPECT_TRUE(runner.GetBox(0).IsContaining(kPoints[0]));
  EXPECT_FALSE(runner.NeighExist(0));  // beyond the root

  VRKRawCollint found;
  runner.GoToRoot();
  EXPECT_EQ(runner.CurNode(), octree.Root());
  ASSERT_TRUE(runner.GoToLeaf(kPoints[3]));  // a large leaf beside the finer corner at the origin
  EXPECT_TRUE(runner.GetNeightPoints(0, found));
  // The neighbour is taken at the size of the large leaf, the cube from 0 to 4, so both points in
  // it are returned.
  EXPECT_EQ(found, (VRKRawCollint{1, 3}));
  EXPECT_FALSE(runner.GetNeightPoints(3, found));  // no points there

  runner.Init(octree);  // forgets the way it came
  EXPECT_FALSE(runner.GoToFather());
  EXPECT_EQ(runner.CurNode(), octree.Root());
  ASSERT_TRUE(runner.GoToLeaf(kPoints[3]));

  // Replacing a node needs a father, hence the walk down from the root before. The runner then
  // stands on the new leaf, which hangs in the tree as child 4.
  runner.SetCurNodeInFather(std::make_unique<Octree::LeafNode>(std::vector{4, 9}));
  EXPECT_EQ(octree.Root()->GetChild(4)->GetPointCount(), 2);
  EXPECT_TRUE(runner.CurNode()->RemovePoint(9));
  EXPECT_FALSE(runner.CurNode()->RemovePoint(9));
}

TEST(PointsOctree, HostilePointsEndInLeaves) {
  constexpr double nan = std::numeric_limits<double>::quiet_NaN(), infinite = VRKMathInfinite;
  std::vector<VRKMathPoint> mixed(300, VRKMathPoint{1, 1, 1});
  // The first 200 points have no finite y or z and the other 100 coincide, and no minimum size is
  // set to stop the splitting.
  for (int i = 0; i < 200; ++i) mixed[i] = {0.1 * i, nan, i % 2 ? infinite : -infinite};
  const std::vector<std::vector<VRKMathPoint>> clouds{{},
                                                      {{1, 2, 3}},
                                                      std::vector(10000, VRKMathPoint{0, 0, 0}),
                                                      std::vector(10000, VRKMathPoint{nan, 0, 0}),
                                                      mixed};
  for (const std::vector<VRKMathPoint>& cloud : clouds)
    for (const int mode : {0, 1, 2, 3}) {
      const std::vector<int> numbers = NumberFrom1(cloud.size());
      Octree octree;
      octree.Build(numbers, cloud, {._LeafMaxPntCount = 5, ._LeafMinSize = 0, ._Mode = mode});
      VRKRawCollint found;
      // Without a root the list stays empty, which is right only for the empty cloud.
      if (octree.Root()) octree.Root()->CollectPoints(found);
      found.QuickSort();
      EXPECT_EQ(found, VRKRawCollint(numbers));
    }
}

}  // namespace
