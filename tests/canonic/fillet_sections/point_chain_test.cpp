/*
 * Checks how loose section points are put in order along their curve, and how a point is projected
 * onto a mesh. The sorting tests take a known arc, shuffle, rotate, double or extend it, and
 * expect the very same points back, from either end. The projection tests share one tree between
 * calls to see when it is kept and when it is replaced.
 */
#include "fillet_sections/point_chain.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <random>

#include "fillet_sections/mesh_projection.h"
#include "support/shapes.h"

namespace {

// The points climb by 0.3 each, so the curve is a helix. It needs a count of at least 2, as count
// - 1 is a divisor.
std::vector<VRKMathPoint> SampleArc(int count, double turn) {  // radius 10
  std::vector<VRKMathPoint> points;
  for (int i = 0; i < count; ++i) {
    const double angle = turn * i / (count - 1);
    points.push_back({10 * std::cos(angle), 10 * std::sin(angle), 0.3 * i});
  }
  return points;
}

// Sorting may start at either end. The comparison is exact, so points may be reordered or dropped
// but not altered.
bool IsSameWay(std::vector<VRKMathPoint> a, const std::vector<VRKMathPoint>& b) {
  if (a == b) return true;
  std::reverse(a.begin(), a.end());
  return a == b;
}

TEST(SortSectionsByProximity, FollowsACurveWhateverTheOrderGiven) {
  for (const int count : {2, 3, 10, 1000})
    for (const std::uint32_t seed : {1u, 2u, 3u}) {
      const std::vector<VRKMathPoint> arc = SampleArc(count, 1.7);
      std::vector<VRKMathPoint> points = arc;
      std::shuffle(points.begin(), points.end(), std::mt19937(seed));
      SortSectionsByProximity(points);
      EXPECT_TRUE(IsSameWay(points, arc)) << count << ' ' << seed;
    }
}

// A plane through vertices gives most of its points twice: neither copies nor neighbours may get lost.
TEST(SortSectionsByProximity, DropsRepeatedPointsOnly) {
  const std::vector<VRKMathPoint> arc = SampleArc(20, 3);
  std::vector<VRKMathPoint> points;
  for (const VRKMathPoint& p : arc) {
    points.push_back(p);
    // The copies are 0.0005 away, so the exact comparison below also demands that the original of
    // each pair is kept.
    points.push_back(p + VRKMathVector{0, 0, 0.0005});
  }
  SortSectionsByProximity(points);
  EXPECT_TRUE(IsSameWay(points, arc));

  for (const std::vector<VRKMathPoint>& few :
       {std::vector<VRKMathPoint>{}, {{1, 2, 3}}, {{1, 2, 3}, {1, 2, 3.0005}, {1, 2, 3}}}) {
    std::vector<VRKMathPoint> unchanged = few;
    SortSectionsByProximity(unchanged);
    EXPECT_EQ(unchanged, few);
  }
}

TEST(SortSectionsByProximity, DropsWhatLiesBeyondTwiceTheMeanStep) {
  std::vector<VRKMathPoint> points = SampleArc(30, 3);
  const std::vector<VRKMathPoint> arc = points;
  std::rotate(points.begin(), points.begin() + 12, points.end());
  // Steps along the arc are about 1.08, while this point is over 50 from its nearest neighbour;
  // even with that step in the mean, twice the mean stays below 6.
  points.push_back({0, 0, 60});
  SortSectionsByProximity(points);
  EXPECT_TRUE(IsSameWay(points, arc));
}

// The longest gap of a closed curve is where it begins.
TEST(SortSectionsByProximity, OpensARingAtItsLargestGap) {
  // Neighbours are 0.2 radians or about 2.0 apart, but the ends leave 0.48 radians open, a gap of
  // about 4.8.
  std::vector<VRKMathPoint> ring = SampleArc(30, 5.8);
  for (VRKMathPoint& p : ring) p.z = 0;
  std::vector<VRKMathPoint> points = ring;
  std::rotate(points.begin(), points.begin() + 11, points.end());
  SortSectionsByProximity(points);
  EXPECT_TRUE(IsSameWay(points, ring));
}

TEST(ProjectPointOnPolyMesh, FindsTriangleAndCorner) {
  const auto mesh = support::MakeMesh(support::Patch(4, 4, 4, 4));
  std::unique_ptr<VRKPolyTriangleTree> tree;
  const MeshProjection projection = ProjectPointOnPolyMesh(*mesh, {1.9, 2.1, 5}, tree);
  EXPECT_LT(projection.position.DistanceTo({1.9, 2.1, 0}), 1e-12);
  EXPECT_EQ(mesh->GetVertexPosition(projection.vertex), (VRKMathPoint{2, 2, 0}));
  const VRKPolyTriangleTree* built = tree.get();
  EXPECT_EQ(ProjectPointOnPolyMesh(*mesh, {0, 0, 0}, tree).vertex, 1);
  // The first call builds the tree, and later calls on the same mesh must use it again.
  EXPECT_EQ(tree.get(), built);

  const auto other = support::MakeMesh(support::Moved(support::Patch(4, 4, 4, 4), {0, 0, 7}));
  // The tree passed in still belongs to the first mesh, which would give z = 0.
  EXPECT_EQ(ProjectPointOnPolyMesh(*other, {0, 0, 0}, tree).position.z, 7);  // never an outdated tree
  const MeshProjection none = ProjectPointOnPolyMesh(*VRKIPolyMesh::New(), {1, 1, 1}, tree);
  // Numbers start at 1, so 0 says that an empty mesh has nothing to project onto.
  EXPECT_EQ(none.triangle, 0);
  EXPECT_EQ(none.vertex, 0);
}

}  // namespace
