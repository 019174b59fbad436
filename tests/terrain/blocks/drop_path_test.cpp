/*
 * Traces steepest ways down and up over small generated or hand-made meshes and checks where they
 * end and what they pass. Init has to succeed before a way is traced; ground with level triangles
 * gets there through VRKPolyFlatAreaTilter or by switching the slope test off. Centroid and
 * MakePointOnEdge supply starts, Run fills a path, and ExpectSound checks that its steps join,
 * keep to one vertical direction and stay on the mesh. Further tests cover refusals, observers and
 * the lookup of places.
 */
#include <gtest/gtest.h>

#include <random>

#include "VRKPolyFlatAreaTilter.h"
#include "blocks/drop_path.h"
#include "mesh/facet_geometry.h"
#include "support/terrains.h"
#include "system/error.h"
#include "system/parallel.h"

namespace {

using support::MakeMesh;
using Path = std::vector<PathElem>;
// TakesAnyStart also uses these flags as array places and gets them back by i % 2, so they have to
// be 0 and 1.
constexpr int kDown = VRKPolyDropPathOnTerrainOperator::kDescending,
              kUp = VRKPolyDropPathOnTerrainOperator::kAscending;

VRKMathPoint Centroid(const VRKIPolyMesh& mesh, int t) {
  const auto p = mesh.GetTrianglePositions(t);
  return VRKFacetCentroid(p);
}

// Steps hang together, heights fall (or rise), and every point lies where its position says.
void ExpectSound(const VRKIPolyMesh& mesh, const Path& path, int flag) {
  // Only looks places up, for which no Init is needed.
  const VRKPolyDropPathOnTerrainOperatorImpl places(mesh, VRKGetDefaultTolerance());
  for (std::size_t i = 0; i < path.size(); ++i) {
    const PathElem& step = path[i];
    if (i > 0) {
      EXPECT_EQ(step.m_Start.m_Point, path[i - 1].m_End.m_Point);
      EXPECT_EQ(step.m_Start.m_Pos.m_Index, path[i - 1].m_End.m_Pos.m_Index);
    }
    const double rise = step.m_End.m_Point.z - step.m_Start.m_Point.z;
    EXPECT_TRUE(flag == kDown ? rise <= 0 : rise >= 0) << rise;
    // Triangle numbers start at 1, so 0 means that no triangle holds both ends of the step.
    EXPECT_NE(places.GetCommonTriangle(step.m_Start, step.m_End).second, 0);
  }
}

TEST(DropPath, RunsToTheBottomOfABowl) {
  std::mt19937 random(4);
  for (const int cells : {20, 40, 80}) {
    // With an even number of cells the centre (100, 100) is a grid point, at 80 cells the one 40
    // steps of 2.5 along, so a way can end exactly there. Alternating diagonals keep the mesh from
    // favouring one direction.
    const auto mesh = MakeMesh(support::Terrain(
        cells, cells, 200.0 / cells,
        [](double x, double y) { return ((x - 100) * (x - 100) + (y - 100) * (y - 100)) / 50; },
        support::Diagonals::Alternating));
    const auto drop = VRKPolyDropPathOnTerrainOperator::CreateInstance(*mesh, VRKGetDefaultTolerance());
    ASSERT_EQ(drop->Init(), S_OK);
    double detour = 0;
    for (int i = 0; i < 300; ++i) {
      const int t = 1 + static_cast<int>(random() % static_cast<unsigned>(mesh->GetNbTriangles()));
      Path path;
      ASSERT_EQ(drop->Run(Centroid(*mesh, t), t, kDown, path), S_OK);
      ASSERT_FALSE(path.empty());
      const VRKMathPoint start = path.front().m_Start.m_Point, end = path.back().m_End.m_Point;
      EXPECT_EQ(end, (VRKMathPoint{100, 100, 0}));
      double length = 0;
      for (const PathElem& step : path) {
        const VRKMathVector d = step.m_End.m_Point - step.m_Start.m_Point;
        length += std::hypot(d.x, d.y);
      }
      // A centroid does not fall on the centre vertex, so the divisor is not 0. A single way may
      // be up to a tenth longer than the straight line, the mean of the 300 only 1.5 percent.
      const double ratio = length / std::hypot(end.x - start.x, end.y - start.y);
      EXPECT_LT(ratio, 1.1);
      detour += ratio / 300;
      ExpectSound(*mesh, path, kDown);
    }
    EXPECT_LT(detour, 1.015);
  }
}

// From every triangle, vertex and edge point of rough ground, down and up, with one thread and with several.
TEST(DropPathThreads, TakesAnyStart) {
  for (const auto& shape : {support::RandomTerrain(30, 10, 8, 5), support::PlateauTerrain(30, 10, 8, 1, 6)}) {
    const auto mesh = MakeMesh(shape);
    ASSERT_EQ(VRKPolyFlatAreaTilter::CreateInstance(*mesh, VRKGetDefaultTolerance())->Run(), S_OK);
    VRKPolyDropPathOnTerrainOperatorImpl drop(*mesh, VRKGetDefaultTolerance());
    ASSERT_EQ(drop.Init(), S_OK);
    const auto kinds = VRKPolyCriticalMorseIndexOperator::CreateInstance2(*mesh);
    kinds->Run();

    const int n = mesh->GetMaxTriangleIndex() + 1;
    // Ordered by triangle number; place 0 stays empty. Of the four paths of a triangle, the first
    // two start in its middle and the last two on an edge, each pair ordered by flag.
    std::vector<std::array<Path, 4>> paths(static_cast<std::size_t>(n));
    const auto trace = [&](int t) {
      std::array<Path, 4> found;
      if (!mesh->IsValidTriangle(t)) return found;
      for (const int flag : {kUp, kDown}) {
        EXPECT_EQ(drop.Run(Centroid(*mesh, t), t, flag, found[flag]), S_OK);
        EXPECT_EQ(drop.Run(MakePointOnEdge(*mesh, t, t % 3, 0.3), flag, found[2 + flag]), S_OK);
      }
      return found;
    };
    // The threads share drop but write to different places of paths. The loop below repeats the
    // same runs one at a time and expects the same lengths and ends, which could differ if runs
    // disturbed each other.
    VRKParallelFor(1, n, [&](int t) { paths[t] = trace(t); });
    for (int t = 1; t < n; ++t) {
      const auto again = trace(t);
      for (int i = 0; i < 4; ++i) {
        const Path& path = paths[t][i];
        ASSERT_EQ(path.size(), again[i].size());
        if (path.empty()) continue;
        EXPECT_EQ(path.back().m_End.m_Point, again[i].back().m_End.m_Point);
        ExpectSound(*mesh, path, i % 2);
        // The end is a pit (a peak) or lies on the border.
        const PointPos& end = path.back().m_End.m_Pos;
        // Stays -1 for an end that is not on a vertex; such an end has to lie on the border.
        int kind = -1;
        if (end.m_Kind == PointPos::OnVertex) kinds->GetIndex(end.m_Index, kind);
        const bool isExtremum = kind == (i % 2 == kDown ? VRKPolyCriticalMorseIndexOperator::Minimum
                                                        : VRKPolyCriticalMorseIndexOperator::Maximum);
        const bool isOnBorder = end.m_Kind == PointPos::OnVertex ? mesh->IsBoundaryVertex(end.m_Index)
                                                                 : !GetTwinPosition(*mesh, end);
        EXPECT_TRUE(isExtremum || isOnBorder) << "triangle " << t << " run " << i;
      }
    }
  }
}

// A point is judged from above: its own height, and a hair's breadth beside an edge or a vertex, do not
// matter.
TEST(DropPath, StartsOnTheGround) {
  // Coordinates as large as on a map: near 5000000 doubles lie about 1e-9 apart, so the shifts of
  // 1e-6 below still count.
  const auto mesh = MakeMesh(support::Moved(support::RandomTerrain(20, 10, 8, 5), {400000, 5000000, 300}));
  VRKPolyDropPathOnTerrainOperatorImpl drop(*mesh, VRKGetDefaultTolerance());
  ASSERT_EQ(drop.Init(), S_OK);
  for (const int t : mesh->GetTriangleIterator()) {
    const auto p = mesh->GetTrianglePositions(t);
    const VRKMathPoint middle = Centroid(*mesh, t);
    const PathPoint onEdge = MakePointOnEdge(*mesh, t, 1, 0.4);
    const std::pair<VRKMathPoint, PathPoint> starts[] = {{middle, {middle, PointPos::Inside(t)}},
                                                         {onEdge.m_Point, onEdge},
                                                         {p[2], {p[2], drop.PlaceInTriangle(p[2], t).m_Pos}}};
    for (const auto& [point, place] : starts)
      for (const int flag : {kUp, kDown}) {
        Path expected;
        ASSERT_EQ(drop.Run(place, flag, expected), S_OK);
        // The first two shifts change the height alone; the last two move a hair sideways, one of
        // them with a height of 3 as well.
        for (const VRKMathVector& by : {VRKMathVector{0, 0, -1}, {0, 0, 900}, {1e-6, 0, 0}, {0, -1e-6, 3}}) {
          Path path;
          ASSERT_EQ(drop.Run(point + by, t, flag, path), S_OK) << t;
          ASSERT_EQ(path.size(), expected.size()) << t;
          for (std::size_t i = 0; i < path.size(); ++i)
            ASSERT_LT(path[i].m_Start.m_Point.DistanceTo(expected[i].m_Start.m_Point), 1e-4) << t;
        }
      }
  }
}

// So it is on a triangle without area, as the division into basins leaves them.
TEST(DropPath, FindsAPlaceOnALineFromAbove) {
  // Vertices 1, 2 and 3 lie on one line that rises 1 in 10, so triangle 1 has no area. The place
  // at x = 3 gets the height 0.3 and not the given 7; a point 0.1 beside the line gets no place.
  const std::vector<VRKMathPoint> points{{0, 0, 0}, {10, 0, 1}, {5, 0, 0.5}, {5, 5, 2}};
  const std::vector<std::array<int, 3>> triangles{{1, 2, 3}, {1, 3, 4}, {3, 2, 4}};
  const auto mesh = VRKIPolyMesh::New(points, triangles);
  const VRKPolyDropPathOnTerrainOperatorImpl drop(*mesh, VRKGetDefaultTolerance());
  const PathPoint place = drop.PlaceInTriangle({3, 0, 7}, 1);
  EXPECT_EQ(place.m_Pos.m_Kind, PointPos::OnEdge);
  EXPECT_LT(place.m_Point.DistanceTo({3, 0, 0.3}), 1e-9);
  EXPECT_FALSE(drop.PlaceInTriangle({3, 0.1, 0.3}, 1).m_Pos);
  EXPECT_LT(drop.GetVertexPositionOnBoundary({3, 0, 7}, 1).m_Point.DistanceTo({3, 0, 0.3}), 1e-9);
}

// A line that hits the opposite corner exactly, and an edge point whose position names the triangle above it.
// With x and y in degrees and heights in metres all ground is all but vertical.
TEST(DropPath, TakesTheSteepestWayInAnyUnit) {
  const support::Shape metres = support::HillyTerrain(40, 30, 600, 5);
  support::Shape degrees = metres;
  // Only x and y shrink, so slopes grow 111000 times steeper while the order of their steepness
  // stays.
  for (VRKMathPoint& p : degrees.points) p = {p.x / 111000, p.y / 111000, p.z};
  std::vector<std::vector<std::pair<int, int>>> ways;
  for (const support::Shape& shape : {metres, degrees}) {
    const auto mesh = MakeMesh(shape);
    VRKPolyDropPathOnTerrainOperatorImpl drop(*mesh, VRKPolyFlatAreaTilter::SuggestTolerance(*mesh));
    ASSERT_EQ(drop.Init(), S_OK);
    auto& way = ways.emplace_back();
    for (const int v : mesh->GetVertexIterator())
      for (const int flag : {kDown, kUp})
        if (Slope slope; drop.GetFirstSlope(v, flag, slope) == S_OK)
          way.emplace_back(slope.m_Elem.m_Type, slope.m_Elem.m_Index);
  }
  // 41 × 41 vertices in two directions allow 3362 entries, so most cases have to yield a slope.
  // Comparing the lists in order also catches a slope found in one unit only, as it shifts those
  // after it.
  EXPECT_GT(ways[0].size(), 3000u);
  EXPECT_EQ(ways[0], ways[1]);
}

TEST(DropPath, CrossesCornersAndStartsFromEitherSideOfAnEdge) {
  // Triangle 1 is the plane z = y / 4, so the way from (0, 6) runs straight along x = 0 onto
  // vertex 1.
  const std::vector<VRKMathPoint> points{{0, 0, 0}, {10, 8, 2}, {-10, 8, 2}, {0, -9, -3}};
  const std::vector<std::array<int, 3>> triangles{{1, 2, 3}, {4, 2, 1}, {4, 1, 3}};
  const auto mesh = VRKIPolyMesh::New(points, triangles);
  VRKPolyDropPathOnTerrainOperatorImpl drop(*mesh, VRKGetDefaultTolerance());
  ASSERT_EQ(drop.Init(), S_OK);
  Path path;
  ASSERT_EQ(drop.Run(VRKMathPoint{0, 6, 1.5}, 1, kDown, path), S_OK);
  ASSERT_FALSE(path.empty());
  EXPECT_EQ(path[0].m_End.m_Pos.m_Index, 1);

  const auto plane =
      MakeMesh(support::Terrain(6, 6, 10, [](double x, double y) { return 0.3 * x + 0.1 * y; }));
  VRKPolyDropPathOnTerrainOperatorImpl onPlane(*plane, VRKGetDefaultTolerance());
  ASSERT_EQ(onPlane.Init(), S_OK);
  const VRKMathVector downhill = VRKMathVector{-3, -1, 0}.Normalized();
  for (const int t : plane->GetTriangleIterator())
    for (int k = 0; k < 3; ++k) {
      // An inner edge comes up once from each side, so half of these starts name the triangle
      // uphill. Downhill is (-3, -1) on the plan and parallel to no edge, so the first step has to
      // cross a triangle in just that direction.
      const PathPoint start = MakePointOnEdge(*plane, t, k, 0.4);
      path.clear();
      ASSERT_EQ(onPlane.Run(start, kDown, path), S_OK);
      const bool isOnBorder = !GetTwinPosition(*plane, start.m_Pos);
      if (path.empty() || isOnBorder) continue;
      VRKMathVector d = path[0].m_End.m_Point - path[0].m_Start.m_Point;
      d.z = 0;
      EXPECT_LT(d.AngleTo(downhill), 1e-6) << t << ' ' << k;
    }
}

TEST(DropPath, KeepsItsDirectionAcrossFlatLand) {
  // A slope down to a level shelf, and a drop behind it.
  const auto mesh = MakeMesh(support::Terrain(9, 3, 10, [](double x, double) {
    // Heights run from -30 at x = 0 to 0 at 30, stay level to 60 and climb to 30 at x = 90.
    return x < 30 ? x - 30 : x <= 60 ? 0 : x - 60;
  }));
  VRKPolyDropPathOnTerrainOperatorImpl drop(*mesh, VRKGetDefaultTolerance());
  EXPECT_EQ(drop.Init(), E_FAIL);  // horizontal triangles are refused
  VRKPolyDropPathOnTerrainOperatorImpl tolerant(*mesh, VRKGetDefaultTolerance());
  tolerant.ChangeSlopeTestStatus(false);
  ASSERT_EQ(tolerant.Init(), S_OK);
  for (const int t : mesh->GetTriangleIterator()) {
    const VRKMathPoint start = Centroid(*mesh, t);
    if (start.x < 62) continue;
    Path path;
    ASSERT_EQ(tolerant.Run(start, t, kDown, path), S_OK);
    // A way that lost its direction on the shelf would end between 31 and 60; these have to get
    // across it.
    EXPECT_LT(path.back().m_End.m_Point.x, 31);
  }
}

// Three points nearly in line, as of a kerb, leave a sliver without a slope between their heights. Where x
// and y are degrees, nothing slopes.
TEST(DropPath, PassesALevelSliverWithoutRoomOnThePlan) {
  for (const double unit : {1.0, 1e-5}) {
    // Point 6 lies midway between 4 and 5 on the plan, so triangle 4 5 6 stands upright, 0.001
    // high and without area from above.
    std::vector<VRKMathPoint> points{{0, 0, 0}, {10, 0, 0},     {0, 10, 0},
                                     {3, 3, 0}, {3.1, 3.06, 0}, {3.05, 3.03, 0.001}};
    // The right side is complete before p is assigned, so the tilt uses the unscaled x and y and
    // the heights are the same in both units.
    for (VRKMathPoint& p : points) p = {unit * p.x, unit * p.y, p.z + 0.1 * p.x + 0.05 * p.y};
    const auto mesh = VRKIPolyMesh::New(
        points, std::vector<std::array<int, 3>>{
                    {1, 2, 5}, {2, 3, 5}, {1, 5, 4}, {4, 5, 6}, {6, 5, 3}, {4, 6, 3}, {4, 3, 1}});
    const auto drop = VRKPolyDropPathOnTerrainOperator::CreateInstance(*mesh, VRKGetDefaultTolerance());
    ASSERT_EQ(drop->Init(), unit == 1 ? S_OK : E_FAIL);
    if (unit != 1) continue;
    Path path;
    ASSERT_EQ(drop->Run(5, kDown, path), S_OK);
    ASSERT_FALSE(path.empty());
    // The tilt falls along (-2, -1), so from (3.1, 3.06) the side x = 0 is met before y = 0.
    EXPECT_NEAR(path.back().m_End.m_Point.x, 0, 1e-9);  // the lower border
  }
}

// The upright edge there has four triangles.
TEST(DropPath, LeavesBlocksThatTouchAtACorner) {
  // Cells (1, 1) and (2, 2) stand 1 high and share just the upright edge at (2, 2).
  support::Shape shape = support::Blocks(4, 4, [](int i, int j) { return i == j && (i == 1 || i == 2); });
  // The tilt leaves no level top, which Init would refuse, and makes x = 0 and y = 0 the low
  // sides.
  for (VRKMathPoint& p : shape.points) p.z += 0.1 * p.x + 0.05 * p.y;
  const auto mesh = MakeMesh(shape);
  const auto drop = VRKPolyDropPathOnTerrainOperator::CreateInstance(*mesh, VRKGetDefaultTolerance());
  ASSERT_EQ(drop->Init(), S_OK);
  for (const int t : mesh->GetTriangleIterator()) {
    Path path;
    ASSERT_EQ(drop->Run(Centroid(*mesh, t), t, kDown, path), S_OK);
    ExpectSound(*mesh, path, kDown);
    ASSERT_FALSE(path.empty());
    const VRKMathPoint end = path.back().m_End.m_Point;
    EXPECT_NEAR(std::min(end.x, end.y), 0, 1e-9) << t;  // the lower border
  }
}

// Slopes of the terrain as it was then would lead the water to the shelf.
TEST(DropPath, ForgetsWhatAFailedRunHasSeen) {
  const auto mesh = MakeMesh(support::Terrain(9, 3, 10, [](double x, double) { return std::max(x, 40.0); }));
  VRKPolyDropPathOnTerrainOperatorImpl drop(*mesh, VRKGetDefaultTolerance());
  ASSERT_EQ(drop.Init(), E_FAIL);  // horizontal triangles
  for (const int v : mesh->GetVertexIterator()) {
    VRKMathPoint p = mesh->GetVertexPosition(v);
    p.z = -p.x;
    mesh->SetVertexPosition(v, p);
  }
  ASSERT_EQ(drop.Init(), S_OK);
  // With 10 points a row, vertex 15 is at x = 40, the rim of the former shelf, so a way by the old
  // slopes would end there and not at 90.
  const int t = mesh->GetFacetNeighborsOfVertex(15)[0];
  Path path;
  ASSERT_EQ(drop.Run(Centroid(*mesh, t), t, kDown, path), S_OK);
  EXPECT_NEAR(path.back().m_End.m_Point.x, 90, 1e-9);
}

// Triangles so small that many count as level: a walk that meets a slope against it does not turn back.
TEST(DropPath, EndsOnFineGround) {
  for (std::uint32_t seed = 1; seed <= 3; ++seed) {
    const auto mesh = MakeMesh(support::RandomTerrain(20, 0.05, 0.05, seed));
    VRKPolyDropPathOnTerrainOperatorImpl drop(*mesh, VRKGetDefaultTolerance());
    // Triangles that count as level would otherwise make Init fail.
    drop.ChangeSlopeTestStatus(false);
    ASSERT_EQ(drop.Init(), S_OK);
    for (const int t : mesh->GetTriangleIterator())
      for (const int flag : {kUp, kDown}) {
        Path path;
        ASSERT_EQ(drop.Run(Centroid(*mesh, t), t, flag, path), S_OK);
        // Only the joints are checked here, not the heights, since the ways also cross ground that
        // counts as level.
        for (std::size_t i = 1; i < path.size(); ++i)
          ASSERT_EQ(path[i].m_Start.m_Pos.m_Index, path[i - 1].m_End.m_Pos.m_Index) << t << ' ' << i;
      }
  }
}

// Of three triangles on an edge two run along it alike: the way across leads to the third.
TEST(DropPath, CrossesAnEdgeOfThreeTriangles) {
  const std::vector<VRKMathPoint> points{{0, 0, 0}, {10, 0, 1}, {0, 10, 2}, {5, 9, 7}, {5, -9, 3}};
  const std::vector<std::array<int, 3>> triangles{{1, 2, 3}, {1, 2, 4}, {5, 2, 1}};
  const auto mesh = VRKIPolyMesh::New(points, triangles);
  const VRKPolyDropPathOnTerrainOperatorImpl drop(*mesh, VRKGetDefaultTolerance());
  for (const int t : {1, 2}) {
    const PathPoint point = MakePointOnEdge(*mesh, t, 0, 0.25);
    // Triangle 3 runs the edge from 2 to 1, against the other two, so the check compares the
    // points and not the parameters.
    const PointPos across = drop.GetEdgePosition(point.m_Pos);
    EXPECT_EQ(across.m_Index, 3);
    EXPECT_EQ(MakePointOnEdge(*mesh, 3, across.m_CornerI, across.m_Param).m_Point, point.m_Point);
  }
}

TEST(DropPath, RefusesWhatItCannotTrace) {
  auto shape = support::RandomTerrain(4, 10, 5, 1);
  // Swapping two corners turns one triangle over against its neighbours, which Init refuses.
  std::swap(shape.triangles[7][0], shape.triangles[7][1]);
  const auto turned = MakeMesh(shape);
  EXPECT_EQ(VRKPolyDropPathOnTerrainOperator::CreateInstance(*turned, VRKGetDefaultTolerance())->Init(),
            E_FAIL);

  const auto mesh = MakeMesh(support::RandomTerrain(4, 10, 5, 1));
  const auto drop = VRKPolyDropPathOnTerrainOperator::CreateInstance(*mesh, VRKGetDefaultTolerance());
  Path path;
  EXPECT_EQ(drop->Run(7, kDown, path), E_FAIL);  // not initialised
  const auto kinds = VRKPolyCriticalMorseIndexOperator::CreateInstance2(*mesh);
  // With an index operator a start on a vertex is accepted before Init, yet a start inside a
  // triangle still fails.
  drop->SetIndexOpe(kinds.get());
  EXPECT_EQ(drop->Run(7, kDown, path), S_OK);  // stops at once
  EXPECT_EQ(drop->Run(Centroid(*mesh, 5), 5, kDown, path), E_FAIL);
  EXPECT_TRUE(path.empty());
  ASSERT_EQ(drop->Init(), S_OK);
  EXPECT_EQ(drop->Run(999, kDown, path), E_FAIL);
  const auto& own = dynamic_cast<const VRKPolyDropPathOnTerrainOperatorImpl&>(*drop);
  const auto isPassed = [](int) { return true; };
  EXPECT_EQ(own.Run({{}, PointPos::AtVertex(999)}, kDown, isPassed, path, {}), E_FAIL);
  // A point far outside its triangle is no error: the run succeeds and the path stays empty.
  EXPECT_EQ(drop->Run(VRKMathPoint{900, 0, 0}, 1, kDown, path), S_OK);
  EXPECT_TRUE(path.empty());
  EXPECT_EQ(drop->Run(1, kDown, path), S_OK);  // on the border
  EXPECT_TRUE(path.empty());
}

TEST(DropPath, ListensToItsLatestObserver) {
  struct Observer final : VRKIPolyOperatorObserver {
    bool isImpatient = true;
    int code = 0;
    bool IsInterrupted() override { return isImpatient; }
    void SetErrorCode(int reason) override { code = reason; }
  } first, second;
  second.isImpatient = false;
  const auto mesh = MakeMesh(support::RandomTerrain(4, 10, 5, 1));
  VRKPolyDropPathOnTerrainOperatorImpl drop(*mesh, VRKGetDefaultTolerance());
  drop.SetObserver(&first);
  // An interrupted Init still returns S_OK; IsComputed tells that there is no result.
  EXPECT_EQ(drop.Init(), S_OK);
  EXPECT_FALSE(drop.IsComputed());
  drop.SetObserver(&second);
  EXPECT_EQ(drop.Init(), S_OK);
  EXPECT_TRUE(drop.IsComputed());
  Path path;
  // The failure has to reach the observer set last, whose code starts at 0.
  EXPECT_EQ(drop.Run(999, kDown, path), E_FAIL);
  EXPECT_EQ(second.code, kMeshQuery);
}

TEST(DropPath, StartsAlongAGivenEdgeAndNamesPlaces) {
  const auto mesh = MakeMesh(support::RandomTerrain(10, 10, 8, 2));
  VRKPolyDropPathOnTerrainOperatorImpl drop(*mesh, VRKGetDefaultTolerance());
  ASSERT_EQ(drop.Init(), S_OK);
  // Rows have 11 points, so v = 61 is the one at (50, 50) and w its right neighbour; v + 5 is on
  // the same row but shares no edge with it.
  const int v = 5 * 11 + 6, w = v + 1;  // in the middle
  Path path;
  ASSERT_EQ(drop.Run(std::pair{v, w}, kDown, path), S_OK);
  ASSERT_FALSE(path.empty());
  EXPECT_EQ(path[0].m_Start.m_Pos.m_Index, v);
  EXPECT_EQ(path[0].m_End.m_Pos.m_Index, w);
  EXPECT_EQ(drop.GetEdgeOfElem(path[0]), std::pair(v, w));
  EXPECT_EQ(drop.Run(std::pair{v, v + 5}, kDown, path), E_FAIL);  // no edge

  // The nearest side of a triangle, seen from above.
  const int t = mesh->GetFacetNeighborsOfVertex(v)[0];
  const auto p = mesh->GetTrianglePositions(t);
  for (int k = 0; k < 3; ++k) {
    // A point 0.3 along side k, moved a twentieth of the way to the middle: at most about 0.17
    // from that side on the plan, so side k is the nearest and the limit of 0.5 is ample.
    const VRKMathPoint near = Lerp(Lerp(p[k], p[(k + 1) % 3], 0.3), Centroid(*mesh, t), 0.05);
    const PathPoint snapped = drop.GetVertexPositionOnBoundary(near, t);
    EXPECT_EQ(snapped.m_Pos.m_CornerI, k);
    EXPECT_LT(std::hypot(snapped.m_Point.x - near.x, snapped.m_Point.y - near.y), 0.5);
    // Across the edge and back again has to lead to the triangle it started from.
    EXPECT_EQ(drop.GetEdgePosition(drop.GetEdgePosition(snapped.m_Pos)).m_Index, t);
  }
  EXPECT_THROW(drop.GetEdgePosition(PointPos::AtVertex(v)), VRKError);
  const PathPoint a = MakePointOnEdge(*mesh, t, 0, 0.3), b = MakePointOnEdge(*mesh, t, 0, 0.6);
  EXPECT_THROW(drop.GetCommonTriangle(a, b), VRKError);  // one edge holds both
  EXPECT_EQ(drop.GetCommonTriangle(a, MakePointOnEdge(*mesh, t, 1, 0.6)), std::pair(1, t));
}

}  // namespace
