/*
 * Checks that a mesh grows by just those basins whose ways meet a given line. Two tests draw the
 * ways by hand through DrawnPaths, on a terrain of nine equal bowls, so each crossing case can be
 * set up alone. The last one takes its ways from the real path extender and works out the
 * crossings again, segment by segment. Results are compared by plan area.
 */
#include "VRKPolyWatershedContributorExtender.h"

#include <gtest/gtest.h>

#include "mesh/mesh_copy.h"
#include "mesh_tools/checks.h"
#include "support/measures.h"
#include "terrain/segmented_terrain.h"

namespace {

using Data = VRKPolyWatershedSegmentationData_t;

// Hands out ways that the test has drawn.
class DrawnPaths final : public VRKPolyWatershedPathExtender {
 public:
  DrawnPaths(const VRKPolyWatershedSegmentationOperator* segmentation, const Data& data)
      : VRKPolyWatershedPathExtender(VRKGetDefaultTolerance()), m_Segmentation(segmentation), m_Data(data) {}
  void SetObserver(VRKIPolyOperatorObserver*) override {}
  HRESULT Run(double) override { return S_OK; }
  HRESULT ExtendPath(std::vector<PathElem_t>&) const override { return S_OK; }
  // Yields one piece that holds the drawn points. The lookup with at() throws for a bottom without
  // a way, so a caller may ask only for bottoms that GetExtendedBottoms lists.
  HRESULT ExtendPath(int bottom, std::vector<FlaggedPathFromSaddle_t>& pieces) const override {
    pieces.emplace_back();
    for (const VRKMathPoint& p : m_Ways.at(bottom)) pieces.back().m_Points.push_back({p, {}});
    return S_OK;
  }
  std::vector<int> GetExtendedBottoms() const override {
    std::vector<int> bottoms;
    for (const auto& [bottom, way] : m_Ways) bottoms.push_back(bottom);
    return bottoms;
  }
  const VRKPolyWatershedSegmentationOperator* GetSegmentation() const override { return m_Segmentation; }
  const Data_t* GetSegmentationData() const override { return &m_Data; }

  std::map<int, std::vector<VRKMathPoint>> m_Ways;  // by bottom

 private:
  const VRKPolyWatershedSegmentationOperator* m_Segmentation;
  // A reference, so the segmentation has to outlive this object.
  const Data& m_Data;
};

class ContributorExtender : public testing::Test, protected SegmentedTerrain {
 protected:
  ContributorExtender() : SegmentedTerrain(NineBowls(60)) {}
  // Finds a bowl by its lowest point, at height 0. Without a match it returns 0, which is no
  // vertex number as these start at 1, and the lookup in Basin then throws.
  int BottomAt(double x, double y) const {
    for (const auto& [bottom, cell] : data.m_Cells)
      if (mesh->GetVertexPosition(bottom) == VRKMathPoint{x, y, 0}) return bottom;
    return 0;
  }
  VRKPolyPtr<VRKIPolyMesh> Basin(int bottom) const {
    return VRKPolyMeshCopyOper().Run(*mesh, data.m_Cells.at(bottom).m_Triangles);
  }

  // Needs terrain, which is ready by then because base classes are constructed before members.
  const std::unique_ptr<VRKPolyWatershedContributionsOperator> contributions =
      VRKPolyWatershedContributionsOperator::CreateInstanceForPolyline(*terrain, VRKGetDefaultTolerance());
};

// Each bowl covers 20 by 20, so 400 in plan. The expected 3 * 400 is the own basin around (10, 10)
// plus the two whose ways cross or touch the line.
TEST_F(ContributorExtender, AddsTheBasinsWhoseWayCrossesTheLine) {
  const std::vector<VRKMathPoint> line{{5, 25, 0}, {15, 25, 0}, {15, 35, 0}};
  DrawnPaths paths(watershed.get(), data);
  // The first way runs along x = 10 and meets the line at (10, 25). The fourth lies on y = 25 as
  // well but stops at x = 15.5, half a unit short of the corner at (15, 25), so a test against an
  // endless line would count it wrongly.
  paths.m_Ways = {{BottomAt(10, 30), {{10, 30, 0}, {10, 10, 0}}},    // crosses
                  {BottomAt(30, 30), {{30, 30, 0}, {15, 30, 0}}},    // ends on the line
                  {BottomAt(50, 50), {{50, 50, 0}, {50, 10, 0}}},    // far away
                  {BottomAt(30, 10), {{30, 25, 0}, {15.5, 25, 0}}},  // on the line's own line, beside it
                  {BottomAt(50, 10), {{50, 10, 0}}}};                // no way
  const auto extender = VRKPolyWatershedContributorExtender::CreateInstance(contributions.get(), line, paths);
  const auto own = Basin(BottomAt(10, 10));
  for (const bool merge : {true, false}) {
    VRKPolyPtr<VRKIPolyMesh> all;
    bool isExtended = false;
    ASSERT_EQ(extender->Run(*own, 0, all, merge, &isExtended), S_OK);
    EXPECT_TRUE(isExtended);
    EXPECT_NEAR(support::PlanArea(*all), 3 * 400, 1e-9);
    // One connected surface without holes has Euler number 1. Three basins lying side by side as
    // separate sheets would give 3, so they have to be joined along their borders, with and
    // without merge.
    EXPECT_EQ(support::EulerNumber(*all), 1);
    EXPECT_EQ(VRKPolyMeshChecker::Run(*all).nbNonManifoldBars, 0);
    // What is there already is not added again.
    VRKPolyPtr<VRKIPolyMesh> again;
    ASSERT_EQ(extender->Run(*all, 0, again, merge, &isExtended), S_OK);
    EXPECT_NEAR(support::PlanArea(*again), 3 * 400, 1e-9);
  }
}

TEST_F(ContributorExtender, SaysSoWhenNothingIsAdded) {
  const std::vector<VRKMathPoint> point{{5, 25, 0}}, line{{5, 25, 0}, {15, 25, 0}};
  DrawnPaths paths(watershed.get(), data), bare(nullptr, data);
  paths.m_Ways = {{BottomAt(10, 30), {{10, 30, 0}, {10, 10, 0}}}};
  const auto own = Basin(BottomAt(10, 10));
  VRKPolyPtr<VRKIPolyMesh> all;
  // Starts as true, so the first call shows that Run clears it.
  bool isExtended = true;
  const auto expectNothing = [&](const auto& extender) {
    EXPECT_EQ(extender->Run(*own, 0, all, true, &isExtended), S_OK);
    EXPECT_FALSE(isExtended);
    EXPECT_FALSE(all);
  };
  expectNothing(VRKPolyWatershedContributorExtender::CreateInstance(contributions.get(), point, paths));
  expectNothing(VRKPolyWatershedContributorExtender::CreateInstance(nullptr, line, paths));
  // Paths without a segmentation are an error, whereas a line of one point or a missing
  // contributions operator is a success that adds nothing.
  EXPECT_LT(VRKPolyWatershedContributorExtender::CreateInstance(contributions.get(), line, bare)
                ->Run(*own, 0, all, false, &isExtended),
            0);
  EXPECT_FALSE(all);
}

// The ways through merged basins, against each way by itself. The line reaches beyond the terrain.
TEST(ContributorExtenderByMerges, AddsEveryBasinWhoseWayCrossesTheLine) {
  for (const bool isTurned : {false, true}) {
    const support::Shape land = support::PlateauTerrain(50, 10, 60, 1, 3);
    const auto [terrain, mesh, watershed, data] =
        SegmentedTerrain(isTurned ? support::Turned(land, {0, 0, 1}, 1) : land);
    Data merged;
    const auto merger = VRKPolyBasinMergerOperator::CreateInstance(*mesh, data);
    ASSERT_EQ(merger->MergeBasins(merged, VRKMathInfinite), S_OK);
    const auto paths = VRKPolyWatershedPathExtender::CreateInstance(
        *merger, *watershed, {merged.m_Cells.begin()->first}, data, VRKGetDefaultTolerance(), nullptr);
    ASSERT_EQ(paths->Run(0), S_OK);
    const auto contributions =
        VRKPolyWatershedContributionsOperator::CreateInstanceForPolyline(*terrain, VRKGetDefaultTolerance());
    const VRKMathBox box = terrain->GetBoundingBox();
    const VRKMathPoint middle = Lerp(box.GetLowLimit(), box.GetHighLimit(), 0.5);
    for (const VRKMathVector& way : {VRKMathVector{130, 31, 0}, {900, 170, 0}, {-40, 700, 0}}) {
      const std::vector<VRKMathPoint> line{middle, middle + way};
      // Tells whether c lies left of the direction from a to b, seen from above; a point on that
      // line counts as not left.
      const auto side = [](const VRKMathPoint& a, const VRKMathPoint& b, const VRKMathPoint& c) {
        return Cross(b - a, c - a).z > 0;
      };
      double expected = 0;
      for (const auto& [bottom, cell] : data.m_Cells) {
        std::vector<VRKPolyWatershedPathExtender::FlaggedPathFromSaddle_t> pieces;
        ASSERT_EQ(paths->ExtendPath(bottom, pieces), S_OK);
        bool isCrossing = false;
        for (const auto& piece : pieces)
          for (std::size_t i = 1; i < piece.m_Points.size(); ++i) {
            const VRKMathPoint &a = piece.m_Points[i - 1].m_Point, &b = piece.m_Points[i].m_Point;
            // Two segments cross when each has its ends on different sides of the other. For a =
            // (0, 0), b = (2, 0) and a line from (1, -1) to (1, 1), the line's ends give -2 and 2,
            // and a and b give 2 and -2, so both conditions hold.
            isCrossing |= side(a, b, line[0]) != side(a, b, line[1]) &&
                          side(line[0], line[1], a) != side(line[0], line[1], b);
          }
        // Added once however often the way crosses, since a basin can join the result only once.
        if (isCrossing) expected += cell.m_Area2D;
      }
      VRKPolyPtr<VRKIPolyMesh> all;
      // Starts from an empty mesh, so the result is nothing but the added basins.
      ASSERT_EQ(VRKPolyWatershedContributorExtender::CreateInstance(contributions.get(), line, *paths)
                    ->Run(*VRKIPolyMesh::New(), 0, all, false),
                S_OK);
      EXPECT_GT(expected, 1000);
      EXPECT_NEAR(support::PlanArea(*all), expected, 1e-6 * expected);
    }
  }
}

}  // namespace
