/*
 * Builds octrees over point clouds and checks which leaves and points they report around a leaf, a
 * point or a plane. Points and leaves are numbered from 1, so point p is cloud[p - 1], and 0
 * stands for no leaf. The expected answers come from geometry alone: cubes of leaves are compared
 * pair by pair, and lattice points are measured one by one. The other tests cover small, empty and
 * unbuilt trees, numbers out of range and questions from several threads at once.
 */
#include "VRKPolyPointsOctreeOper.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <random>
#include <set>
#include <sstream>

#include "support/shapes.h"
#include "system/output.h"
#include "system/parallel.h"

namespace {

using support::NumberFrom1;
using Octree = VRKPolyPointsOctree;

// Dense in one corner, so that small leaves lie beside large ones.
std::vector<VRKMathPoint> MakeCloud(int count) {
  std::mt19937 random(5);
  std::exponential_distribution<double> coordinate(1);
  std::vector<VRKMathPoint> cloud(count);
  for (VRKMathPoint& p : cloud) p = {coordinate(random), coordinate(random), coordinate(random)};
  return cloud;
}

std::set<int> ToSet(const VRKRawCollint& list) {
  return {list.begin(), list.end()};
}

TEST(PointsOctreeOper, EveryPointLiesInOneLeafAndTouchingLeavesAreNeighbors) {
  std::vector<VRKMathPoint> cloud = MakeCloud(20000);
  // These 500 copies exceed the limit of 100 but cannot be parted, so they must share one leaf.
  cloud.insert(cloud.end(), 500, VRKMathPoint{1, 1, 1});
  const std::vector<int> numbers = NumberFrom1(cloud.size());
  VRKPolyPointsOctreeOper oper;
  oper.BuildOctree(numbers, cloud, 100);

  const auto leaves = oper.GetAllLeaves();
  const int leafCount = static_cast<int>(leaves.size());
  std::vector<int> all;
  std::vector<VRKMathBox> cubes;
  for (int leaf = 1; leaf <= leafCount; ++leaf) {
    all.insert(all.end(), leaves[leaf - 1].begin(), leaves[leaf - 1].end());
    Octree::NodeWalker walker(*oper.GetOctree());
    // Two ways of counting meet here: [1] is the first entry of the list, which needs a leaf that
    // is not empty, and - 1 turns a point number into an index.
    ASSERT_TRUE(walker.GoToLeaf(cloud[leaves[leaf - 1][1] - 1]));
    cubes.push_back(walker.GetBox(0));
    for (const int point : leaves[leaf - 1]) {
      int found;
      oper.GetLeaf(point, found);
      ASSERT_EQ(found, leaf);
      ASSERT_TRUE(cubes.back().IsContaining(cloud[point - 1], 1e-12));
    }
  }
  std::sort(all.begin(), all.end());
  EXPECT_EQ(all, numbers);

  // The number of axes along which two cubes share more than a border; a face is two of them, a corner none.
  const auto countSharedAxes = [&](const VRKMathBox& a, const VRKMathBox& b) {
    int shared = 0;
    for (const auto axis : {&VRKMathPoint::x, &VRKMathPoint::y, &VRKMathPoint::z}) {
      // On each axis a negative overlap means a gap, zero a common border and a positive one a
      // shared stretch. The cubes [0,1] x [0,1] x [0,1] and [1,2] x [0,1] x [0,1] overlap by 0, 1
      // and 1, which gives 2, a common face.
      const double overlap = std::min(a.GetHighLimit().*axis, b.GetHighLimit().*axis) -
                             std::max(a.GetLowLimit().*axis, b.GetLowLimit().*axis);
      if (overlap < -1e-12) return -1;
      shared += overlap > 1e-12;
    }
    return shared;
  };
  for (int leaf = 1; leaf <= leafCount; ++leaf) {
    VRKRawCollint acrossFaces, around;
    oper.GetNeighborLeaf(leaf, acrossFaces);
    oper.GetOneRingOfLeaf(leaf, around);
    ASSERT_EQ(acrossFaces[1], leaf);
    ASSERT_EQ(around[1], leaf);
    const std::set<int> faceSet = ToSet(acrossFaces), ringSet = ToSet(around);
    ASSERT_EQ(std::ssize(faceSet), acrossFaces.Size());
    for (int other = 1; other <= leafCount; ++other) {
      // A leaf compared with itself gives 3. The checks go one way: leaves that touch must be
      // listed, while extra entries are not refused.
      const int shared = countSharedAxes(cubes[leaf - 1], cubes[other - 1]);
      if (shared >= 2) {
        ASSERT_TRUE(faceSet.contains(other));
      }
      if (shared >= 0) {
        ASSERT_TRUE(ringSet.contains(other));
      }
    }
  }
}

TEST(PointsOctreeOper, PointsAroundAPointAndNearAPlane) {
  std::vector<VRKMathPoint> lattice;  // one point in each cube of edge 1
  for (int i = 0; i < 512; ++i) lattice.push_back({0.5 + i / 64, 0.5 + i / 8 % 8, 0.5 + i % 8});
  // The two corner points stretch the cloud to the cube from 0 to 8. They share the cubes of the
  // first and last lattice points, hence 512 leaves for 514 points.
  lattice.push_back({0, 0, 0});
  lattice.push_back({8, 8, 8});
  VRKPolyPointsOctreeOper oper;
  oper.BuildOctree(NumberFrom1(lattice.size()), lattice, 0.5, 0, VRKPolyPointsOctreeOper::Strategy::MinSize);
  ASSERT_EQ(oper.GetAllLeaves().size(), 512u);

  // Index 219 is the point (3.5, 3.5, 3.5), far enough inside for a full ring of 3 x 3 x 3 cubes.
  const int centre = 1 + 3 * 64 + 3 * 8 + 3;
  VRKRawCollint own, ring, toward;
  oper.GetNeighborhood(centre, own);
  oper.GetOneRing(centre, ring);
  EXPECT_EQ(own, VRKRawCollint{centre});
  EXPECT_EQ(ring[1], centre);
  EXPECT_EQ(ToSet(ring).size(), 27u);
  // A zero component counts as negative: (0, 1, 1) looks toward lower x and higher y and z.
  for (const VRKMathVector& v : {VRKMathVector{1, -2, 3}, VRKMathVector{0, 0, 0}, VRKMathVector{0, 1, 1}}) {
    toward.RemoveAll();
    oper.GetNeighborhood(centre, v, toward);
    EXPECT_EQ(ToSet(toward).size(), 7u);
    for (const int point : toward) {
      const VRKMathVector step = lattice[point - 1] - lattice[centre - 1];
      EXPECT_TRUE(step.x * (v.x > 0 ? 1 : -1) >= 0 && step.y * (v.y > 0 ? 1 : -1) >= 0 &&
                  step.z * (v.z > 0 ? 1 : -1) >= 0);
    }
  }

  const VRKMathPlane plane({4, 4, 4}, {1, 2, 3});
  VRKRawCollint section;
  oper.GetPlanarSection(plane, 0.7, section);
  std::set<int> near;
  for (int point = 1; point <= std::ssize(lattice); ++point)
    if (plane.DistanceTo(lattice[point - 1]) < 0.7) near.insert(point);
  EXPECT_EQ(ToSet(section), near);
  EXPECT_EQ(std::ssize(near), section.Size());
}

TEST(PointsOctreeOper, FewPointsMakeOneLeafAndItsCube) {
  const std::vector<VRKMathPoint> cloud = MakeCloud(10);
  std::ostringstream messages;
  std::ostream* target = VRKHVMOutput::SetTarget(&messages);
  VRKPolyPointsOctreeOper oper;
  oper.BuildOctree(NumberFrom1(10), cloud, 32);
  ASSERT_EQ(oper.GetAllLeaves().size(), 1u);
  EXPECT_EQ(oper.GetAllLeaves()[0].Size(), 10);
  EXPECT_EQ(messages.str(), "");
  EXPECT_TRUE(oper.DrawOctree(0).empty());
  const auto edges = oper.DrawOctree(1);
  EXPECT_EQ(edges.size(), 12u);
  const double edge = 2 * oper.GetOctree()->RootSize();
  for (const auto& [a, b] : edges) EXPECT_NEAR(a.DistanceTo(b), edge, 1e-12);

  // Point 3 is not in the list and so gets no leaf; 99 is beyond the four points and is reported
  // as the one unassigned vertex. That leaves 1, 2 and 4 with a leaf each.
  oper.BuildOctree(std::vector{1, 2, 4, 99}, std::span(cloud).first(4), 1);  // forgets the first build
  int leaf;
  oper.GetLeaf(3, leaf);
  EXPECT_EQ(leaf, 0);
  EXPECT_EQ(oper.GetAllLeaves().size(), 3u);
  EXPECT_EQ(messages.str(), " Vertex non affecte 1\n");
  // The stream is local, so the former target has to be back before it is destroyed.
  VRKHVMOutput::SetTarget(target);
}

TEST(PointsOctreeOper, AnswersWithNothingWhereThereIsNothing) {
  VRKPolyPointsOctreeOper oper;
  const std::vector<VRKMathPoint> cloud = MakeCloud(50);
  const auto expectNothing = [&](int point, int leafNumber) {
    // leaf and leaves start with 7 to show that they are overwritten or emptied; list starts empty
    // and must stay so.
    int leaf = 7;
    VRKRawCollint list, leaves{7};
    oper.GetLeaf(point, leaf);
    oper.GetLeaf(leafNumber, list);
    oper.GetNeighborhood(point, list);
    oper.GetNeighborhood(point, VRKMathVector{1, 1, 1}, list);
    oper.GetOneRing(point, list);
    oper.GetNeighborLeaf(leafNumber, leaves);
    EXPECT_EQ(leaf, 0);
    EXPECT_EQ(list.Size(), 0);
    EXPECT_EQ(leaves.Size(), 0);
  };
  expectNothing(1, 1);
  EXPECT_EQ(oper.GetOctreeHeight(), 0);
  oper.BuildOctree({}, {}, 10);
  expectNothing(1, 1);
  EXPECT_TRUE(oper.GetAllLeaves().empty());
  oper.BuildOctree(NumberFrom1(50), cloud, 10);
  for (const int outside : {-1, 0, 51}) expectNothing(outside, outside);
}

TEST(PointsOctreeOperThreads, ManyThreadsMayAskAfterTheFirstQuestion) {
  const std::vector<VRKMathPoint> cloud = MakeCloud(2000);
  VRKPolyPointsOctreeOper oper;
  oper.BuildOctree(NumberFrom1(cloud.size()), cloud, 50);
  // The first question comes from one thread before the parallel loop, which is the condition this
  // test is about.
  const int leafCount = static_cast<int>(oper.GetAllLeaves().size());
  std::vector<VRKRawCollint> together(leafCount);
  VRKParallelFor(0, leafCount, [&](int i) { oper.GetOneRingOfLeaf(i + 1, together[i]); });
  for (int leaf = 1; leaf <= leafCount; ++leaf) {
    VRKRawCollint alone;
    oper.GetOneRingOfLeaf(leaf, alone);
    EXPECT_EQ(together[leaf - 1], alone);
  }
}

}  // namespace
