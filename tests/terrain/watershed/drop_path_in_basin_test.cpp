/*
 * Drops paths down a segmented terrain and checks that they stay in the basin where they start.
 * SegmentedTerrain supplies the cut mesh and its record; from these CreateInstance makes the
 * operator and hands back the tilted mesh whose triangles the drops start from. Init comes before
 * Run. The operator is then held against a plain drop path for the way it adds to a list, and
 * RemoveLoops is given hand-made paths with known answers.
 */
#include "watershed/drop_path_in_basin.h"

#include <gtest/gtest.h>

#include "mesh/facet_geometry.h"
#include "system/parallel.h"
#include "terrain/segmented_terrain.h"

namespace {

constexpr int kDown = VRKPolyDropPathOnTerrainOperator::kDescending;

// A drop from every triangle ends at the bottom of its basin or at the border, and never leaves the basin.
TEST(DropPathInBasinThreads, EndsAtTheBottomOfItsBasin) {
  for (const auto& shape : {support::RandomTerrain(40, 10, 8, 3), support::HillyTerrain(60, 10, 60, 3),
                            support::PlateauTerrain(40, 10, 20, 1, 3)}) {
    const auto [terrain, mesh, watershed, data] = SegmentedTerrain(shape);
    VRKPolyPtr<VRKIPolyMesh> tilted;
    const auto drop =
        VRKPolyDropPathOnTerrainOperator::CreateInstance(*mesh, VRKGetDefaultTolerance(), data, tilted);
    ASSERT_EQ(drop->Init(), S_OK);

    // Triangles are numbered from 1, with gaps that IsValidTriangle skips. The threads share one
    // operator, so Run must not keep the state of a path anywhere that another call can reach. A
    // failed ASSERT leaves only the lambda, and the other triangles are still tried.
    VRKParallelFor(1, tilted->GetMaxTriangleIndex() + 1, [&](int t) {
      if (!tilted->IsValidTriangle(t)) return;
      const auto p = tilted->GetTrianglePositions(t);
      const VRKMathVector normal = Cross(p[1] - p[0], p[2] - p[0]);
      if (normal.z < 1e-6) return;  // no inside
      std::vector<PathElem> path;
      const VRKMathPoint centre = VRKFacetCentroid(p);
      ASSERT_EQ(drop->Run(centre, t, kDown, path), S_OK);
      ASSERT_FALSE(path.empty());
      const PointPos& end = path.back().m_End.m_Pos;
      const int basin = data.m_TriangleBasins[t];
      const bool isAtBottom = end.m_Kind == PointPos::OnVertex && end.m_Index == basin;
      // An end on an edge lies on the border when there is no triangle across that edge, and so no
      // twin position.
      const bool isOnBorder = end.m_Kind == PointPos::OnVertex ? tilted->IsBoundaryVertex(end.m_Index)
                                                               : !GetTwinPosition(*tilted, end);
      EXPECT_TRUE(isAtBottom || isOnBorder) << t << " in " << basin << " ends at " << end.m_Index;
    });

    // On a watershed line no basin is meant.
    std::vector<PathElem> path;
    EXPECT_EQ(drop->Run(data.m_Frontiers[0].m_Saddle, kDown, path), S_OK);
    EXPECT_TRUE(path.empty());
  }
}

// Each path into a list of many is the one that it is alone.
TEST(DropPathInBasin, AddsToOtherPathsLikeAnyDropPath) {
  const auto [terrain, mesh, watershed, data] = SegmentedTerrain(support::HillyTerrain(20, 10, 40, 1));
  VRKPolyPtr<VRKIPolyMesh> tilted;
  const auto inBasin =
      VRKPolyDropPathOnTerrainOperator::CreateInstance(*mesh, VRKGetDefaultTolerance(), data, tilted);
  VRKPolyDropPathOnTerrainOperatorImpl plain(*terrain, VRKGetDefaultTolerance());
  plain.m_StartOnBoundary = true;
  for (VRKPolyDropPathOnTerrainOperator* const drop :
       {inBasin.get(), static_cast<VRKPolyDropPathOnTerrainOperator*>(&plain)}) {
    ASSERT_EQ(drop->Init(), S_OK);
    std::vector<PathElem> all;
    for (const int v : terrain->GetVertexIterator()) {
      std::vector<PathElem> alone;
      ASSERT_EQ(drop->Run(v, kDown, alone), S_OK);
      const std::size_t before = all.size();
      ASSERT_EQ(drop->Run(v, kDown, all), S_OK);
      ASSERT_EQ(all.size(), before + alone.size()) << v;
      for (std::size_t i = 0; i < alone.size(); ++i)
        ASSERT_EQ(all[before + i].m_End.m_Point, alone[i].m_End.m_Point) << v;
    }
    // Guards against a terrain with paths so short that the comparison would prove little.
    EXPECT_GT(all.size(), 1000u);
  }
}

TEST(DropPathInBasin, CutsDetoursOut) {
  const auto mesh = support::MakeMesh(support::Terrain(3, 3, 10, [](double x, double y) { return x + y; }));
  const VRKPolyWatershedSegmentationData_t data;
  const VRKPolyDropPathInBasinOperatorImpl drop(mesh, VRKGetDefaultTolerance(), data);
  const auto at = [&](int v) { return PathPoint{mesh->GetVertexPosition(v), PointPos::AtVertex(v)}; };
  const auto makePath = [](const std::vector<PathPoint>& points) {
    std::vector<PathElem> path;
    for (std::size_t i = 0; i + 1 < points.size(); ++i) path.push_back({points[i], points[i + 1]});
    return path;
  };
  const PathPoint onEdge = MakePointOnEdge(*mesh, 1, 0, 0.5);  // between 1 and 2
  // The ends are taken in the order in which the position stores them, so the cases below hold
  // whichever of 1 and 2 comes first.
  const auto [first, second] = std::pair{onEdge.m_Pos.m_VertexI, onEdge.m_Pos.m_VertexJ};
  const struct {
    std::vector<PathPoint> path, expected;
  } cases[] = {
      {{at(1), at(2), at(3), at(7)}, {at(1), at(2), at(3), at(7)}},
      {{at(1), at(2), at(6), at(7), at(2), at(3)}, {at(1), at(2), at(3)}},
      {{at(6), at(2), at(3), at(2), at(7), at(6), at(5)}, {at(6), at(5)}},
      {{onEdge, at(6), at(first), at(second), at(7)}, {onEdge, at(second), at(7)}},
      {{at(first), at(second), at(6), onEdge, at(5)}, {at(first), onEdge, at(5)}},
  };
  // The second path comes back to 2, so 2-6-7-2 goes and 1-2-3 stays. In the last two the loop
  // closes inside an edge: the stretch from first to second passes through onEdge, so the path is
  // cut there and not at a vertex.
  for (const auto& [points, expected] : cases) {
    std::vector<PathElem> path = makePath(points);
    drop.RemoveLoops(path);
    ASSERT_EQ(path.size() + 1, expected.size());
    for (std::size_t i = 0; i < path.size(); ++i) {
      EXPECT_EQ(path[i].m_Start.m_Point, expected[i].m_Point);
      EXPECT_EQ(path[i].m_End.m_Point, expected[i + 1].m_Point);
    }
  }
}

TEST(DropPathInBasin, RefusesARecordWithoutHeights) {
  const auto mesh = support::MakeMesh(support::RandomTerrain(3, 10, 5, 1));
  VRKPolyPtr<VRKIPolyMesh> tilted;
  EXPECT_THROW(VRKPolyDropPathOnTerrainOperator::CreateInstance(*mesh, VRKGetDefaultTolerance(), {}, tilted),
               std::out_of_range);
  // A refused record must leave the caller's pointer empty.
  EXPECT_FALSE(tilted);
}

}  // namespace
