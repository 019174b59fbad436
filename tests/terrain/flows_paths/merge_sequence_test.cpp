#include "VRKPolyMergeSequenceOperator.h"

#include <gtest/gtest.h>

#include "terrain/segmented_terrain.h"

namespace {

// Four pits in a row, each deeper than the one before it, over saddles that get lower: all water runs to the
// last pit.
TEST(MergeSequence, FollowsTheWaterFromSaddleToSaddle) {
  const double heights[] = {2, 0.8, 1, 0.6, 0.9, 0.4, 0.8, 0, 2};
  const SegmentedTerrain land(support::Terrain(
      8, 4, 1, [&](double x, double y) { return heights[static_cast<int>(x)] + 1.5 * std::abs(y - 2); }));
  const auto at = [](int x) { return 2 * 9 + x + 1; };
  ASSERT_EQ(land.data.m_Cells.size(), 4u);

  const auto sequence = VRKPolyMergeSequenceOperator::CreateInstance(*land.watershed, land.data);
  std::map<int, int> saddles;
  EXPECT_EQ(sequence->GetIncomingSaddles(at(6), 99, saddles), S_OK);  // before Run
  EXPECT_TRUE(saddles.empty());
  EXPECT_EQ(sequence->GetPathExtender(), nullptr);
  ASSERT_EQ(sequence->Run(), S_OK);

  // The first pit's water crosses saddles 2, 4 and 6 with climbs of 0.2, 0.3 and 0.4, the second pit's 4
  // and 6.
  const struct {
    int saddle;
    double maxDrop;
    std::map<int, int> expected;
  } cases[] = {{at(6), 99, {{at(2), 1}, {at(4), 3}, {at(6), 2}}},
               {at(6), 0.3, {{at(6), 2}}},  // a climb as high as that is not followed
               {at(6), 0.31, {{at(2), 1}, {at(4), 3}, {at(6), 2}}},
               {at(4), 99, {{at(2), 1}, {at(4), 3}}},
               {at(4), 0.2, {{at(4), 3}}},
               {at(3), 99, {}}};
  for (const auto& [saddle, maxDrop, expected] : cases) {
    saddles.clear();
    EXPECT_EQ(sequence->GetIncomingSaddles(saddle, maxDrop, saddles), S_OK);
    EXPECT_EQ(saddles, expected) << saddle << " " << maxDrop;
  }

  std::vector<VRKPolyWatershedPathExtender::FlaggedPathFromSaddle_t> pieces;
  ASSERT_EQ(sequence->GetPathExtender()->ExtendPath(at(1), pieces), S_OK);
  ASSERT_EQ(pieces.size(), 6u);
  for (int i = 0; i < 6; ++i) EXPECT_EQ(pieces[i].GetSaddle(), at(2 + i / 2 * 2));
  EXPECT_EQ(pieces.back().m_Minimum, at(7));
}

TEST(MergeSequence, TakesOneBasin) {
  const auto terrain = support::MakeMesh(support::Terrain(4, 4, 1, [](double x, double y) { return x + y; }));
  const auto watershed =
      VRKPolyWatershedSegmentationOperator::CreateInstance(*terrain, VRKGetDefaultTolerance());
  VRKPolyWatershedSegmentationData_t data;
  const auto sequence = VRKPolyMergeSequenceOperator::CreateInstance(*watershed, data);
  ASSERT_EQ(watershed->Run(data), S_OK);
  ASSERT_EQ(sequence->Run(), S_OK);
  std::map<int, int> saddles;
  EXPECT_EQ(sequence->GetIncomingSaddles(1, 99, saddles), S_OK);
  EXPECT_TRUE(saddles.empty());
}

}  // namespace
