/*
 * Compares two independent answers to where water goes on generated terrains. Each terrain is
 * first segmented into basins; then a descending path starts at the centroid of each triangle left
 * uncut, and its last point is compared with the basin stored under the same triangle number.
 */
#include "watershed/watershed_line_operator.h"

#include <gtest/gtest.h>

#include "VRKPolyWatershedSegmentationOperator.h"
#include "support/terrains.h"

namespace {

// Water from the middle of a triangle ends in the bottom of the basin that the triangle belongs to.
TEST(WatershedLines, AreNotCrossedByWater) {
  for (const support::Shape& shape :
       {support::RandomTerrain(40, 10, 8, 1), support::RandomTerrain(40, 10, 8, 2),
        support::HillyTerrain(100, 10, 60, 2)}) {
    const auto terrain = support::MakeMesh(shape);
    const auto watershed =
        VRKPolyWatershedSegmentationOperator::CreateInstance(*terrain, VRKGetDefaultTolerance());
    VRKPolyWatershedSegmentationData_t data;
    ASSERT_EQ(watershed->Run(data), S_OK);
    VRKPolyDropPathOnTerrainOperatorImpl water(*terrain, VRKGetDefaultTolerance());
    ASSERT_EQ(water.Init(), S_OK);
    water.m_ContinueOnBoundary = true;
    int nbWhole = 0, nbElsewhere = 0;
    for (const int t : terrain->GetTriangleIterator()) {
      if (!watershed->GetMesh()->IsValidTriangle(t)) continue;  // cut by a line
      const auto [a, b, c] = terrain->GetTrianglePositions(t);
      std::vector<PathElem> path;
      ASSERT_EQ(
          water.Run(a + ((b - a) + (c - a)) / 3, t, VRKPolyDropPathOnTerrainOperator::kDescending, path),
          S_OK);
      ++nbWhole;
      nbElsewhere += path.back().m_End.m_Pos != PointPos::AtVertex(data.m_TriangleBasins[t]);
    }
    // Keeps the next check from passing on a handful of triangles.
    EXPECT_GT(nbWhole, 2000);
    // Integer division: below 5000 whole triangles no path may end elsewhere, and 12000 would
    // allow two.
    EXPECT_LE(nbElsewhere, nbWhole / 5000);
  }
}

}  // namespace
