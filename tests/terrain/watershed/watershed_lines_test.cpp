#include <gtest/gtest.h>

#include <cmath>

#include "blocks/drop_path.h"
#include "blocks/flat_area_tilter.h"
#include "mesh/facet_geometry.h"
#include "terrain/segmented_terrain.h"

namespace {

// With holes all over: rivers run along their borders and leave them again.
support::Shape WithHoles(support::Shape shape) {
  std::erase_if(shape.triangles, [&](const std::array<int, 3>& triangle) {
    const VRKMathPoint& p = shape.points[triangle[0] - 1];
    return std::sin(p.x / 30) * std::sin(p.y / 30) > 0.6;
  });
  return shape;
}

// Water from the middle of a triangle ends in the bottom of the basin that the triangle belongs to. On
// heights in whole steps rivers run over passes, and lines meet vertices exactly.
TEST(WatershedLines, AreNotCrossedByWater) {
  const support::Shape hills = support::PlateauTerrain(90, 10, 60, 1, 2);
  int i = 0;
  for (const support::Shape& shape :
       {support::RandomTerrain(40, 10, 8, 1), support::HillyTerrain(100, 10, 60, 2),
        support::PlateauTerrain(60, 10, 12, 1, 7), support::PlateauTerrain(60, 10, 5, 1, 8), hills,
        WithHoles(support::PlateauTerrain(100, 10, 60, 1, 2)), support::Inverted(hills),
        support::Turned(hills, {0, 0, 1}, 0.7), support::Moved(hills, {4e5, 5e6, 300})}) {
    SCOPED_TRACE(i++);
    const auto terrain = support::MakeMesh(shape);
    ASSERT_EQ(VRKPolyFlatAreaTilter::CreateInstance(*terrain, VRKGetDefaultTolerance())->Run(), S_OK);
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
      std::vector<PathElem> path;
      ASSERT_EQ(water.Run(VRKFacetCentroid(terrain->GetTrianglePositions(t)), t,
                          VRKPolyDropPathOnTerrainOperator::kDescending, path),
                S_OK);
      ++nbWhole;
      nbElsewhere += path.back().m_End.m_Pos != PointPos::AtVertex(data.m_TriangleBasins[t]);
    }
    EXPECT_GT(nbWhole, 2000);
    EXPECT_LE(nbElsewhere, nbWhole / 2000);
  }
}

// A terrain in millimetres, with a resolution as large. A power of two changes no digit.
TEST(WatershedLines, DoNotDependOnTheUnit) {
  const support::Shape hills = support::PlateauTerrain(60, 10, 40, 1, 3);
  std::vector<std::vector<int>> basins;
  for (const double unit : {1.0, 1024.0}) {
    const SegmentedTerrain land(support::Scaled(hills, unit), VRKTolerance(0.001 * unit));
    ASSERT_GT(land.data.m_Cells.size(), 20u);
    basins.push_back(land.data.m_TriangleBasins);
  }
  EXPECT_EQ(basins[0], basins[1]);
}

}  // namespace
