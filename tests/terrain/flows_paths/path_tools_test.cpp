/*
 * Puts the operators that bring lines and paths onto a triangle mesh to the test against answers
 * found another way: counts worked out from the grid, dense sampling or a plain reference search.
 * Tests build a small mesh, create the operator on it and read an output argument, with S_OK for
 * success and a negative code for failure. The projector refuses to run until Init has been
 * called. Vertices and triangles count from 1, and grids are numbered row by row with two
 * triangles to a cell, on which the expected counts rely.
 */
#include <gtest/gtest.h>

#include <cmath>
#include <random>

#include "VRKPolyPolylineCleaningOperator.h"
#include "VRKPolyWatershedAlignmentProjector.h"
#include "VRKPolyWatershedClosestSegmentOpe.h"
#include "VRKPolyWatershedTriangleAroundPathOpe.h"
#include "blocks/drop_path.h"
#include "flows_paths/polyline_inserter.h"
#include "flows_paths/shortest_path.h"
#include "mesh/mesh_copy.h"
#include "support/terrains.h"

namespace {

TEST(PolylineCleaning, KeepsTwoPointsPerVisitOfATriangle) {
  const auto terrain =
      support::MakeMesh(support::Terrain(4, 4, 1, [](double x, double y) { return x + 2 * y; }));
  std::vector<VRKMathPoint> line;
  // The samples run from x = -1 to x = 5, past both borders of the 4 by 4 terrain, while y climbs
  // only from 0.04 to 0.1. Their height of 77 has to give way to that of the terrain.
  for (int i = -10; i <= 50; ++i) line.push_back({i / 10.0, 0.05 + i / 1000.0, 77});
  std::vector<VRKMathPoint> draped;
  const auto cleaning =
      VRKPolyPolylineCleaningOperator::CreateInstance(*terrain, line, VRKGetDefaultTolerance());
  cleaning->EnableResultCheck();
  ASSERT_EQ(cleaning->Run(draped), S_OK);
  // Four cells, each with a short stretch above its diagonal and a long one below.
  ASSERT_GE(draped.size(), 8u);
  // Eight visits keep one or two points each, so 8 to 16 in all. In the first cell only the sample
  // at x = 0 lies above the diagonal, as y is about 0.05 and the next one is at x = 0.1; that
  // visit has a single point to keep.
  ASSERT_LE(draped.size(), 16u);
  for (const VRKMathPoint& p : draped) EXPECT_NEAR(p.z, p.x + 2 * p.y, 1e-12);
  EXPECT_EQ(draped.front().x, 0);
  EXPECT_EQ(draped.back().x, 4);

  // A line that comes back to a triangle is refused by the check alone; one beside the terrain always.
  line = {{0.5, 0.1}, {0.6, 0.1}, {0.1, 0.5}, {0.5, 0.2}, {0.6, 0.2}};
  const std::vector<VRKMathPoint> before = draped;
  // The same instance runs again after line has got new points, so the test relies on the operator
  // reading the caller's vector in Run.
  EXPECT_LT(cleaning->Run(draped), 0);
  EXPECT_EQ(draped, before);
  const auto unchecked =
      VRKPolyPolylineCleaningOperator::CreateInstance(*terrain, line, VRKGetDefaultTolerance());
  EXPECT_EQ(unchecked->Run(draped), S_OK);
  // Two points below the diagonal, one above it and two below it again make 2 + 1 + 2 = 5. The
  // longer content from before is replaced, not extended.
  EXPECT_EQ(draped.size(), 5u);
  // Both points lie outside the terrain, and the run fails although the segment between them
  // crosses it.
  line = {{-1, 0}, {9, 9}};
  EXPECT_LT(unchecked->Run(draped), 0);
  EXPECT_EQ(draped.size(), 5u);
}

TEST(ClosestSegment, IsNotFartherThanAnyOtherPoint) {
  std::mt19937 random(1);
  std::uniform_real_distribution<double> place(-10, 10);
  const auto any = [&] { return VRKMathPoint{place(random), place(random), place(random)}; };
  // The query stands for an endless line. The distance is the area of the parallelogram over d and
  // p - line[0], divided by its base; two equal points give no base and leave the distance to a
  // point.
  const auto distanceToLine = [](const VRKMathPoint& p, const std::array<VRKMathPoint, 2>& line) {
    const VRKMathVector d = line[1] - line[0];
    return d.Norm() > 0 ? Cross(p - line[0], d).Norm() / d.Norm() : p.DistanceTo(line[0]);
  };
  for (int round = 0; round < 300; ++round) {
    const std::array<VRKMathPoint, 2> query{any(), any()};
    const auto mesh = VRKIPolyMesh::New();
    std::vector<std::array<int, 2>> segments;
    for (int i = 0; i < 6; ++i) {
      const int a = mesh->AddVertex(any()), b = mesh->AddVertex(any());
      segments.push_back({a, b});
    }
    // All parallel to the query, or without length.
    if (round % 3 == 0)
      for (const auto& [a, b] : segments)
        mesh->SetVertexPosition(b, mesh->GetVertexPosition(a) + round % 2 * (query[1] - query[0]));
    VRKPolyWatershedClosestSegmentOpe::ClosestSegment_t answer;
    ASSERT_EQ(VRKPolyWatershedClosestSegmentOpe::CreateInstance(*mesh, segments)->Run(query, answer), S_OK);
    ASSERT_NE(answer.Segment[0], 0);
    const VRKMathPoint a = mesh->GetVertexPosition(answer.Segment[0]),
                       b = mesh->GetVertexPosition(answer.Segment[1]);
    // Parameter is the weight of the first vertex, 1 at Segment[0] and 0 at Segment[1], hence the
    // swapped ends in Lerp. The clamp allows for a value beyond either end.
    EXPECT_LT(answer.Point.DistanceTo(Lerp(b, a, std::clamp(answer.Parameter, 0.0, 1.0))), 1e-12);
    for (const auto& [v, w] : segments)
      for (int i = 0; i <= 100; ++i) {
        const VRKMathPoint other = Lerp(mesh->GetVertexPosition(v), mesh->GetVertexPosition(w), i / 100.0);
        ASSERT_LE(distanceToLine(answer.Point, query), distanceToLine(other, query) + 1e-9);
      }
  }
}

// Where two segments of a chain meet, the first one in the list answers.
TEST(ClosestSegment, IsTheFirstOfThoseThatMeetInTheNearestVertex) {
  std::mt19937 random(2);
  std::uniform_real_distribution<double> place(-10, 10);
  const auto any = [&] { return VRKMathVector{place(random), place(random), place(random)}; };
  for (int round = 0; round < 300; ++round) {
    // The chain bends towards the line, which touches the bend or passes above it.
    const VRKMathVector along = any().Normalized(), up = Cross(along, any()).Normalized();
    // Seen along the line, the bend is at (0, 0) and the ends are at (-3, -4) and (3, -4). The
    // line passes through (0, 0) in even rounds and (0, 7) in odd ones, so the bend is at distance
    // 0 or 7, the ends at 5 or about 11.4.
    const VRKMathVector across = 3 * Cross(along, up), down = -4 * up;
    // At coordinates in the millions doubles are about 1e-9 apart, so distances that are equal on
    // paper may differ between the two segments. The order in the list must decide all the same.
    const VRKMathPoint bend = VRKMathPoint{4e5, 5e6, 100} + any(), above = bend + round % 2 * 7 * up;
    const auto mesh = VRKIPolyMesh::New();
    mesh->AddVertex(bend + down - across + place(random) * along);
    mesh->AddVertex(bend);
    mesh->AddVertex(bend + down + across + place(random) * along);
    // The chain is given from both sides, so that a preference for low vertex numbers cannot pass
    // for the rule.
    for (const auto& segments : {std::vector<std::array<int, 2>>{{1, 2}, {2, 3}}, {{3, 2}, {2, 1}}}) {
      VRKPolyWatershedClosestSegmentOpe::ClosestSegment_t answer;
      VRKPolyWatershedClosestSegmentOpe::CreateInstance(*mesh, segments)
          ->Run({above - 5 * along, above + 3 * along}, answer);
      EXPECT_EQ(answer.Segment, segments[0]);
      EXPECT_LT(answer.Point.DistanceTo(bend), 1e-6);
    }
  }
}

TEST(AlignmentProjector, GivesAnInsertedLineItsPlacesOnTheTerrain) {
  const auto terrain = support::MakeMesh(support::RandomTerrain(12, 1, 3, 8));
  // Points where the line y = 2.3 + x / 3 meets edges, from border to border.
  std::vector<VRKMathPoint> points;
  for (const int t : terrain->GetTriangleIterator()) {
    const auto corners = terrain->GetTrianglePositions(t);
    for (int k = 0; k < 3; ++k) {
      const VRKMathPoint &a = corners[k], &b = corners[(k + 1) % 3];
      const double heightA = a.y - a.x / 3 - 2.3, heightB = b.y - b.x / 3 - 2.3;
      // The two triangles at an inner edge run along it in opposite directions, so asking for a
      // step from below to above takes the crossing once. No grid point lies on the line, as 3 *
      // 2.3 = 6.9 is not whole. Heights of -0.3 and 0.7 put the crossing at 0.3 of the way from a
      // to b.
      if (heightA < 0 && heightB > 0) points.push_back(Lerp(a, b, heightA / (heightA - heightB)));
    }
  }
  std::sort(points.begin(), points.end());
  const auto projector =
      VRKPolyWatershedAlignmentProjector::CreateInstance(*terrain, VRKGetDefaultTolerance());
  std::vector<PathElem> path;
  EXPECT_LT(projector->Run(points, path), 0);  // before Init
  ASSERT_EQ(projector->Init(), S_OK);
  // Both settings of the variable have to meet the same expectations. The last round leaves it
  // unset for the tests that follow.
  for (const char* isSequential : {"1", static_cast<const char*>(nullptr)}) {
    if (isSequential)
      setenv("WATERSHED_DISABLE_MT", isSequential, 1);
    else
      unsetenv("WATERSHED_DISABLE_MT");
    path.clear();
    ASSERT_EQ(projector->Run(points, path), S_OK);
    ASSERT_EQ(path.size(), points.size() - 1);
    for (std::size_t i = 0; i < path.size(); ++i) {
      EXPECT_EQ(path[i].m_Start.m_Point, points[i]);
      EXPECT_EQ(path[i].m_End.m_Point, points[i + 1]);
      ASSERT_EQ(path[i].m_Type, PathElem::AcrossTriangle);
      const auto corners = terrain->GetTrianglePositions(path[i].m_Triangle);
      const VRKMathPoint middle = Lerp(points[i], points[i + 1], 0.5);
      // The ends of a step lie on edges, which two triangles share, but its middle belongs to one.
      // Seen from above it must be to the left of all three sides, up to rounding.
      for (int k = 0; k < 3; ++k)
        EXPECT_GT(Cross(corners[(k + 1) % 3] - corners[k], middle - corners[k]).z, -1e-9);
    }
  }
  // Off the terrain; without a common triangle; inside one triangle; nothing is appended.
  const std::size_t size = path.size();
  for (const std::vector<VRKMathPoint>& refused : {std::vector<VRKMathPoint>{{1, 1, 0}, {-4, 1, 0}},
                                                   {{1, 1, 0}, {9, 5, 0}},
                                                   {{1.5, 1.2, 0}, {1.6, 1.2, 0}},
                                                   {}})
    EXPECT_LT(projector->Run(refused, path), 0);
  EXPECT_EQ(projector->Run({{12, 12, 0}}, path), S_OK);  // the far corner
  EXPECT_EQ(path.size(), size);
}

TEST(AlignmentProjector, FollowsAnEdgeBetweenTwoPlacesInsideIt) {
  const auto terrain = support::MakeMesh(support::RandomTerrain(12, 1, 3, 8));
  const auto projector =
      VRKPolyWatershedAlignmentProjector::CreateInstance(*terrain, VRKGetDefaultTolerance());
  ASSERT_EQ(projector->Init(), S_OK);
  std::vector<PathElem> path;
  // The first two points lie on the edge from (3, 4) to (3, 5), the third inside a triangle beside
  // it. One end inside a triangle is accepted, unlike two.
  ASSERT_EQ(projector->Run({{3, 4.2, 0}, {3, 4.7, 0}, {3.5, 4.9, 0}}, path), S_OK);
  ASSERT_EQ(path.size(), 2u);
  EXPECT_EQ(path[0].m_Type, PathElem::AlongEdge);
  EXPECT_EQ(path[0].m_Triangle, -1);
  const VRKPolyDropPathOnTerrainOperatorImpl places(*terrain, VRKGetDefaultTolerance());
  const auto [a, b] = places.GetEdgeOfElem(path[0]);
  EXPECT_TRUE(terrain->IsEdge(a, b));
  EXPECT_EQ(terrain->GetVertexPosition(a).x, 3);
  EXPECT_EQ(terrain->GetVertexPosition(b).x, 3);
}

// Seen from above, foot and top of a vertical wall are one line.
TEST(AlignmentProjector, FollowsTheFootOrTheTopOfAWall) {
  const auto level = [](double, double) { return 0; };
  const auto terrain = support::MakeMesh(support::WithBlock(support::Terrain(12, 12, 1, level), 12, 4, 8, 3));
  const auto projector =
      VRKPolyWatershedAlignmentProjector::CreateInstance(*terrain, VRKGetDefaultTolerance());
  ASSERT_EQ(projector->Init(), S_OK);
  const VRKPolyDropPathOnTerrainOperatorImpl places(*terrain, VRKGetDefaultTolerance());
  for (const double side : {4.0, 8.0})
    for (const double height : {0.0, 3.0}) {
      std::vector<PathElem> path;
      ASSERT_EQ(projector->Run({{side, 5.2, height}, {side, 5.7, height}}, path), S_OK);
      // Both vertices are checked, because a diagonal of the wall covers the same line in plan
      // with one end at the foot and the other at the top.
      for (const int v : {places.GetEdgeOfElem(path[0]).first, places.GetEdgeOfElem(path[0]).second})
        EXPECT_EQ(terrain->GetVertexPosition(v).z, height) << side;
    }
}

// As drawn on a map: here their top is nearer to height 0, there their foot.
TEST(AlignmentProjector, FollowsTheFootOfWallsWhenHeightsDoNotTell) {
  // The foot climbs from 4 - 9 = -5 to 8 - 9 = -1 along the line, which is drawn at height 0
  // throughout. Taking the nearest height point by point would jump between foot and top.
  const auto slope = [](double x, double) { return x - 9; };
  const auto terrain =
      support::MakeMesh(support::WithBlock(support::Terrain(12, 12, 1, slope), 12, 4, 8, 1.5));
  const auto projector =
      VRKPolyWatershedAlignmentProjector::CreateInstance(*terrain, VRKGetDefaultTolerance());
  ASSERT_EQ(projector->Init(), S_OK);
  std::vector<PathElem> path;
  ASSERT_EQ(projector->Run({{4, 4, 0}, {5, 4, 0}, {6, 4, 0}, {7, 4, 0}, {8, 4, 0}, {8, 5, 0}}, path), S_OK);
  for (const PathElem& step : path) {
    const VRKMathPoint p = terrain->GetVertexPosition(step.m_Start.m_Pos.m_Index);
    EXPECT_EQ(p.z, slope(p.x, p.y));
    // The step keeps the point as drawn, beside the vertex it was assigned to.
    EXPECT_EQ(step.m_Start.m_Point.z, 0);
  }
}

// Inserted lines leave triangles so small that a point's neighbours would take it too.
TEST(AlignmentProjector, TakesEveryLineThatWasInserted) {
  const auto terrain = support::MakeMesh(support::RandomTerrain(20, 1, 1, 9));
  std::mt19937 random(4);
  const auto place = [&] { return 1 + static_cast<double>(random() % 1000) / 55; };
  for (int i = 0; i < 200; ++i) {
    const auto mesh = VRKPolyMeshCopier::Copy(*terrain);
    VRKPolyPolylineMeshInserterOperatorImpl inserter(*mesh, VRKGetDefaultTolerance());
    ASSERT_EQ(inserter.Insert({{place(), place()}, {place(), place()}}), S_OK);
    std::vector<VRKMathPoint> points;
    for (const int v : inserter.GetVerticesOnPolyline()[0]) points.push_back(mesh->GetVertexPosition(v));
    const auto projector =
        VRKPolyWatershedAlignmentProjector::CreateInstance(*mesh, VRKGetDefaultTolerance());
    ASSERT_EQ(projector->Init(), S_OK);
    std::vector<PathElem> path;
    ASSERT_EQ(projector->Run(points, path), S_OK) << i;
    // Neighbouring points are joined by an edge of the changed mesh, so a step across a triangle
    // would mean that a point was given a place beside its own vertex.
    for (const PathElem& step : path) ASSERT_EQ(step.m_Type, PathElem::AlongEdge) << i;
  }
}

TEST(TrianglesAroundPath, FloodTheLevelGroundThatThePathTouches) {
  // Two level terraces with a step between them.
  const auto terrain = support::MakeMesh(
      support::Terrain(12, 4, 1, [](double x, double) { return x < 6 ? 0 : 3 + 0.001 * x; }));
  const auto countFrom = [&](const std::vector<PathElem>& path, double maxSine) {
    std::set<int> triangles;
    EXPECT_EQ(
        VRKPolyWatershedTriangleAroundPathOpe::CreateInstance(VRKGetDefaultTolerance(), *terrain, maxSine)
            ->Run(path, triangles),
        S_OK);
    return triangles.size();
  };
  const auto at = [&](int v) { return PathPoint{terrain->GetVertexPosition(v), PointPos::AtVertex(v)}; };
  const PathElem alongEdge{at(15), at(16), PathElem::AlongEdge}, byEnds{at(15), at(16), PathElem::ByEnds};
  const PathElem across{
      {}, {}, PathElem::AcrossTriangle, 2 * 12};  // the last of the first row, upper terrace
  // In the first row triangles 11 and 12 climb from x = 5 to x = 6. They rise by about 3 over a
  // width of 1, a sine of about 0.95.
  const PathElem onStep{{}, {}, PathElem::AcrossTriangle, 2 * 5 + 1};
  // From inside a triangle, whose number is also that of a vertex next to the other end.
  const PathElem fromInside{{{}, PointPos::Inside(14)}, at(15), PathElem::ByEnds, 2 * 12};
  EXPECT_EQ(countFrom({}, 0.1), 0u);
  // Vertices 15 and 16 are at (1, 1) and (2, 1), as a row has 13. The lower terrace has 5 columns
  // and 4 rows of cells, so 40 triangles, and the steep column stops the flood.
  EXPECT_EQ(countFrom({alongEdge}, 0.1), 2u * 5 * 4);
  EXPECT_EQ(countFrom({byEnds}, 0.1), 2u * 5 * 4);
  EXPECT_EQ(countFrom({across}, 0.1), 2u * 6 * 4);
  // The triangle of the step decides, number 24 on the upper terrace. Taking 14 for a vertex would
  // find the edge from 14 to 15 and flood the lower terrace, 40 triangles instead of 48.
  EXPECT_EQ(countFrom({fromInside}, 0.1), 2u * 6 * 4);
  // The upper terrace rises by 0.001 per unit, twice the limit, so not even the first triangle is
  // taken.
  EXPECT_EQ(countFrom({across}, 0.0005), 0u);
  EXPECT_EQ(countFrom({onStep}, 0.1), 0u);
  EXPECT_EQ(countFrom({onStep}, 1.1), 2u * 12 * 4);
}

// A ramp of 2 % is no steeper than 2 %, and a floor no flatter than level.
TEST(TrianglesAroundPath, CountARampAsSteepAsTheLimit) {
  // The steepest slope is the root of 0.012 * 0.012 + 0.016 * 0.016 = 0.0004, which is 0.02.
  // Heights around 300 bring rounding into the sine, so a bare comparison at the limit could go
  // either way.
  const auto ramp = support::MakeMesh(
      support::Terrain(12, 4, 10, [](double x, double y) { return 300 + 0.012 * x + 0.016 * y; }));
  const auto floor = support::MakeMesh(support::Patch(10, 10, 2, 2));
  const std::vector<PathElem> path{{{}, {}, PathElem::AcrossTriangle, 1}};
  const auto countOn = [&](const VRKIPolyMesh& mesh, double maxSine) {
    std::set<int> triangles;
    VRKPolyWatershedTriangleAroundPathOpe::CreateInstance(VRKGetDefaultTolerance(), mesh, maxSine)
        ->Run(path, triangles);
    return triangles.size();
  };
  EXPECT_EQ(countOn(*ramp, std::sin(std::atan(0.02))), 2u * 12 * 4);
  EXPECT_EQ(countOn(*ramp, std::sin(std::atan(0.0199))), 0u);
  // Reaching the limit counts on the ramp, but a limit of 0 takes nothing, not even level ground.
  EXPECT_EQ(countOn(*floor, 0), 0u);
}

TEST(ShortestPath, ClimbsAndFallsAsLittleAsPossible) {
  const auto mesh = support::MakeMesh(support::RandomTerrain(8, 1, 5, 3));
  VRKPolyWatershedSegmentationData_t::Cell_t cell;
  // Six rows of 8 cells make 96 triangles. They touch seven rows of 9 vertices, numbers 1 to 63,
  // which are the starts tried below.
  for (int t = 1; t <= 96; ++t) cell.m_Triangles.push_back(t);  // the lower six rows of cells
  std::vector<double> distances(82, VRKMathInfinite);
  constexpr int kBottom = 30;
  distances[kBottom] = 0;
  // With 81 vertices a route without repetition has at most 80 edges, so 81 rounds settle the
  // distances.
  for (int round = 0; round < 81; ++round)  // Bellman 1958
    for (const int t : cell.m_Triangles)
      for (int k = 0; k < 3; ++k) {
        const auto corners = mesh->GetTriangle(t);
        const int a = corners[k], b = corners[(k + 1) % 3];
        const double weight = std::abs(mesh->GetVertexPosition(a).z - mesh->GetVertexPosition(b).z);
        distances[b] = std::min(distances[b], distances[a] + weight);
      }
  ShortestPathFallbackOperator search(*mesh, cell);
  ASSERT_EQ(search.Init(), S_OK);
  for (int saddle = 1; saddle <= 63; ++saddle) {
    std::vector<PathElem> path;
    ASSERT_EQ(search.FindPath(saddle, kBottom, path), S_OK);
    double length = 0;
    // The steps must form one chain from saddle to bottom. Where the saddle is vertex 30, the
    // bottom itself, an empty path fits.
    int vertex = saddle;
    for (const PathElem& step : path) {
      ASSERT_EQ(step.m_Start.m_Pos.m_Index, vertex);
      vertex = step.m_End.m_Pos.m_Index;
      length += std::abs(step.m_End.m_Point.z - step.m_Start.m_Point.z);
    }
    ASSERT_EQ(vertex, kBottom);
    // Lengths are compared rather than routes, because several routes may be equally short.
    ASSERT_NEAR(length, distances[saddle], 1e-12);
  }
  std::vector<PathElem> path;
  EXPECT_LT(search.FindPath(80, kBottom, path), 0);  // outside the basin
  EXPECT_LT(search.FindPath(1, 81, path), 0);
  EXPECT_TRUE(path.empty());
}

}  // namespace
