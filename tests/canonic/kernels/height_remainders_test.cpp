/*
 * Checks that forty equal points, or forty in a straight row, yield no remainders and a roughness
 * of exactly 0.
 */
#include "kernels/height_remainders.h"

#include <gtest/gtest.h>

TEST(HeightRemainders, AreNoneForPointsThatDetermineNoFunction) {
  std::vector<VRKMathPoint> same(40, {1, 2, 3}), row;
  for (int i = 0; i < 40; ++i) row.push_back({1.0 * i, 2.0 * i, 0});
  for (const auto& points : {same, row}) {
    EXPECT_TRUE(GetHeightRemainders(points, {0, 0, 1}, 2).values.empty());
    EXPECT_EQ(GetRoughness(points, {0, 0, 1}), 0);
  }
}
