/*
 * Checks what the contributions operator answers when asked which ground drains to a single point.
 * The usual course is to build a mesh, create the operator on it, call Init and then Run with a
 * point and a triangle that holds it; Run fills an area mesh and the paths that bound it. On
 * simple shapes the plan area is compared with a formula, on rough ones with drops let down from
 * the triangles. Triangles and vertices are numbered from 1, so 0 can stand for "not found". A
 * negative status means that there is no answer, which several tests expect.
 */
#include <gtest/gtest.h>

#include <cmath>
#include <optional>

#include "VRKPolyWatershedContributionsOperator.h"
#include "blocks/drop_path.h"
#include "blocks/flat_area_tilter.h"
#include "mesh/facet_geometry.h"
#include "support/measures.h"
#include "support/tally.h"
#include "support/terrains.h"
#include "terrain/interrupter.h"

namespace {

using Contributions = VRKPolyWatershedContributionsOperator;

// A valley between two slopes, z = |x| + 0.1 y over 20 × 40.
support::Shape MakeValley() {
  // The height function has its lowest line at x = 10, and the move brings it to x = 0. Points on
  // the valley floor are therefore {0, y, 0.1 y}, which the tests below use as starts.
  return support::Moved(
      support::Terrain(20, 40, 1, [](double x, double y) { return std::abs(x - 10) + 0.1 * y; }),
      {-10, 0, 0});
}

// Tries the triangles one by one and returns the first that holds the point. On an edge or at a
// vertex several would do, and the order of iteration decides. The result is 0 when the point lies
// in none.
int FindTriangle(const VRKIPolyMesh& mesh, const VRKMathPoint& point) {
  const VRKPolyDropPathOnTerrainOperatorImpl places(mesh, VRKGetDefaultTolerance());
  for (const int t : mesh.GetTriangleIterator())
    if (places.GetPointPositionInTriangle(point, t)) return t;
  return 0;
}

TEST(ContributionsOfAPoint, AreTheValleyAboveIt) {
  const VRKMathVector move{4e5, 5e6, 100};
  const double factor = 3;
  for (const double angle : {0.0, 1.0, 4.0}) {
    // The order matters: turn about the origin, then scale, then move. The large move comes last
    // so that it is neither turned nor scaled.
    const auto place = [&](const support::Shape& shape) {
      return support::Moved(support::Scaled(support::Turned(shape, {0, 0, 1}, angle), factor), move);
    };
    const auto terrain = support::MakeMesh(place(MakeValley()));
    // Taken before the operator is made and compared at the end: neither Init nor Run may change
    // the caller's mesh.
    const std::uint64_t stamp = terrain->GetStamp();
    const auto contributions = Contributions::CreateInstance(*terrain, VRKGetDefaultTolerance());
    ASSERT_EQ(contributions->Init(), S_OK);
    for (const double y : {12.37, 0.5, 20.0, 38.2}) {  // also at a vertex
      // The start goes through the same steps as the terrain, as a shape of one point without
      // triangles, so that it stays on the valley floor apart from rounding.
      const VRKMathPoint start = place({{{0, y, 0.1 * y}}, {}}).points[0];
      VRKPolyPtr<VRKIPolyMesh> area;
      Contributions::ContributionPaths_t paths;
      ASSERT_EQ(contributions->Run(start, FindTriangle(*terrain, start), area, paths), S_OK);
      // The line of steepest ascent rises 0.1 along the valley for each 1 across it.
      const double expected = y < 39 ? 20 * (40 - y) - 0.1 * 10 * 10 : 0;
      // For y = 12.37 the formula gives 20 * 27.63 - 10 = 542.6. The 10 are two triangles, 10
      // across and 1 along the valley, whose water comes in below the start. Plan areas grow by
      // the square of the factor, here 9.
      EXPECT_NEAR(support::PlanArea(*area), expected * factor * factor, 1e-4 * expected * factor * factor)
          << y;
      // One valley reaches the start, so there is one entry, and its chains must begin at the
      // start. They are compared in plan only.
      ASSERT_EQ(paths.Sides.size(), 1u);
      for (const auto& chain : paths.Sides[0])
        EXPECT_LT(
            std::hypot(chain[0][0].m_Start.m_Point.x - start.x, chain[0][0].m_Start.m_Point.y - start.y),
            1e-6);
    }
    EXPECT_EQ(terrain->GetStamp(), stamp);
  }
}

// As by a change of datum: hardly anything is level any more, and borders pass vertices very closely.
support::Shape WithSlightTrend(support::Shape shape) {
  // A point at {600, 600} rises by 1e-5 * 960 = 0.0096, little beside heights in whole steps, yet
  // enough that neighbours of equal height differ.
  for (VRKMathPoint& p : shape.points) p.z += 1e-5 * (p.x + 0.6 * p.y);
  return shape;
}

// Against a drop from every triangle. On heights in whole steps rivers run over passes, and much
// water meets vertices exactly.
TEST(ContributionsOfAPoint, AreTheGroundWhoseWaterPassesIt) {
  const support::Shape hills = support::HillyTerrain(50, 10, 60, 3),
                       steps = support::PlateauTerrain(60, 10, 60, 1, 4);
  int number = 0;
  for (const auto& shape :
       {hills, support::Moved(support::Turned(hills, {0, 0, 1}, 1), {4e5, 5e6, 100}),
        support::WithBlock(hills, 50, 20, 30, 40), support::RandomTerrain(40, 10, 20, 2), steps,
        support::Inverted(steps), support::Turned(steps, {0, 0, 1}, 1), WithSlightTrend(steps),
        WithSlightTrend(support::PlateauTerrain(60, 78, 50, 1, 1))}) {
    SCOPED_TRACE(number++);
    const auto terrain = support::MakeMesh(shape);
    // The tilting is done on the terrain itself, before the drops and the contributions, so that
    // both follow the same ways over level ground.
    ASSERT_EQ(VRKPolyFlatAreaTilter::CreateInstance(*terrain, VRKGetDefaultTolerance())->Run(), S_OK);
    VRKPolyDropPathOnTerrainOperatorImpl drop(*terrain, VRKGetDefaultTolerance());
    ASSERT_EQ(drop.Init(), S_OK);
    drop.m_ContinueOnBoundary = true;
    std::map<std::pair<int, int>, double> areas;  // by valley edge: whose water passes its middle
    const auto valleys = drop.GetRidgeValleyOpe()->GetValleys();
    // Entering the valleys with 0 beforehand serves twice: a valley that no drop passes still has
    // a value to compare, and a failed find below tells that an edge is no valley.
    for (const auto& edge : valleys) areas[{edge.vertex1, edge.vertex2}] = 0;
    const auto middleOf = [&](const std::pair<int, int>& edge) {
      return Lerp(terrain->GetVertexPosition(edge.first), terrain->GetVertexPosition(edge.second), 0.5);
    };
    // Each drop stands for the mean plan area of a triangle, whatever the size of the one that it
    // starts in.
    const double triangleArea = support::PlanArea(*terrain) / terrain->GetNbTriangles();
    for (const int t : terrain->GetTriangleIterator()) {
      std::vector<PathElem> path;
      const auto [p, q, r] = terrain->GetTrianglePositions(t);  // thirds would meet the middles of edges
      drop.Run(p + 0.2973 * (q - p) + 0.3841 * (r - p), t, 1, path);
      for (const PathElem& element : path) {
        // Only steps along an edge can pass the middle of a valley; those across a triangle are
        // left out.
        if (element.m_Type != PathElem::AlongEdge) continue;
        const auto edge = areas.find(drop.GetEdgeOfElem(element));
        const VRKMathPoint end = element.m_End.m_Point;  // the edge may be level
        // Water that joins the edge below its middle does not count. On an edge 10 long, a drop
        // that joins 7 before the end passes the middle, which is 5 before it; one that joins 3
        // before the end does not.
        if (edge != areas.end() &&
            element.m_Start.m_Point.DistanceTo(end) > middleOf(edge->first).DistanceTo(end))
          edge->second += triangleArea;
      }
    }

    const auto contributions = Contributions::CreateInstance(*terrain, VRKGetDefaultTolerance());
    ASSERT_EQ(contributions->Init(), S_OK);
    int nbRight = 0, nbAsked = 0;
    for (std::size_t i = 0; i < valleys.size(); i += 3) {
      const std::pair edge{valleys[i].vertex1, valleys[i].vertex2};
      VRKPolyPtr<VRKIPolyMesh> area;
      Contributions::ContributionPaths_t paths;
      ASSERT_EQ(contributions->Run(middleOf(edge), valleys[i].triangle1, area, paths), S_OK);
      // The larger of a tenth and eight triangles: where the drops of 200 triangles pass, 20 may
      // be off, where those of 30 pass, 8. Without the fixed part small valleys would fail over a
      // few drops.
      const double allowed = std::max(0.1 * areas[edge], 8 * triangleArea);
      nbRight += std::abs(support::PlanArea(*area) - areas[edge]) <= allowed;
      ++nbAsked;
      // The steps of a path must join without a gap, so the points are compared exactly and not
      // within a tolerance.
      for (const auto& chain : paths.Sides[0])
        for (const auto& path : chain)
          for (std::size_t k = 1; k < path.size(); ++k)
            ASSERT_EQ(path[k].m_Start.m_Point, path[k - 1].m_End.m_Point);
    }
    // A few valleys may differ from the drops. The comparison is strict, so it also fails if no
    // valley was asked, since 0 is not greater than 0.
    EXPECT_GT(nbRight, 0.98 * nbAsked);
  }
}

// One border comes to a saddle from which another was to start.
TEST(ContributionsOfAPoint, EndAtNoSaddle) {
  const auto terrain = support::MakeMesh(WithSlightTrend(support::PlateauTerrain(8, 10, 30, 1, 197)));
  ASSERT_EQ(VRKPolyFlatAreaTilter::CreateInstance(*terrain, VRKGetDefaultTolerance())->Run(), S_OK);
  // This vertex number belongs to the terrain built above; other arguments there would call for
  // another number.
  const int place = 54;
  VRKPolyDropPathOnTerrainOperatorImpl drop(*terrain, VRKGetDefaultTolerance());
  ASSERT_EQ(drop.Init(), S_OK);
  drop.m_ContinueOnBoundary = true;
  constexpr int kPerSide = 10;  // drops in each triangle
  double expected = 0;
  for (const int t : terrain->GetTriangleIterator()) {
    const auto [p, q, r] = terrain->GetTrianglePositions(t);
    for (int i = 0; i < kPerSide * kPerSide; ++i) {
      // The two remainders spread the drops over a 10 × 10 grid in the square of x and y. The
      // offsets 0.497 and 0.514 keep them off the sides of the triangle and off its diagonal, as x
      // + y is never exactly 1.
      double x = (i % kPerSide + 0.497) / kPerSide, y = (i / kPerSide + 0.514) / kPerSide;
      // Half of the square lies outside the triangle and is folded back into it. The last drop, at
      // 0.9497 and 0.9514, becomes 0.0503 and 0.0486, so the triangle is covered evenly.
      if (x + y > 1) x = 1 - x, y = 1 - y;
      std::vector<PathElem> path;
      drop.Run(p + x * (q - p) + y * (r - p), t, 1, path);
      // Asking whether any step ends at the vertex counts a drop once, however many steps its path
      // has.
      const bool isPassing = std::any_of(path.begin(), path.end(), [&](const PathElem& element) {
        return element.m_End.m_Pos == PointPos::AtVertex(place);
      });
      // Half the cross product is the plan area of the triangle, and each of its 100 drops carries
      // a hundredth of that.
      if (isPassing) expected += std::abs(Cross(q - p, r - p).z) / 2 / (kPerSide * kPerSide);
    }
  }
  const auto contributions = Contributions::CreateInstance(*terrain, VRKGetDefaultTolerance());
  ASSERT_EQ(contributions->Init(), S_OK);
  VRKPolyPtr<VRKIPolyMesh> area;
  Contributions::ContributionPaths_t paths;
  ASSERT_EQ(contributions->Run(terrain->GetVertexPosition(place),
                               terrain->GetFacetNeighborsOfVertex(place)[0], area, paths),
            S_OK);
  EXPECT_NEAR(support::PlanArea(*area), expected, 0.02 * expected);
}

// Water that reaches the border runs on along it. Against drops from the middle of every triangle.
TEST(ContributionsOfAPoint, AreFoundAtTheBorderToo) {
  const auto terrain = support::MakeMesh(support::Turned(support::HillyTerrain(50, 10, 60, 3), {0, 0, 1}, 1));
  VRKPolyDropPathOnTerrainOperatorImpl drop(*terrain, VRKGetDefaultTolerance());
  ASSERT_EQ(drop.Init(), S_OK);
  drop.m_StartOnBoundary = drop.m_ContinueOnBoundary = true;
  // One entry more than there are vertices, because their numbers start at 1 and serve as indices.
  std::vector<int> nbDrops(static_cast<std::size_t>(terrain->GetNbVertices()) + 1);
  for (const int t : terrain->GetTriangleIterator()) {
    std::vector<PathElem> path;
    drop.Run(VRKFacetCentroid(terrain->GetTrianglePositions(t)), t, 1, path);
    // A drop is counted at the vertices where its steps end, not just at the last one, since all
    // of them have its water.
    for (const PathElem& element : path)
      if (element.m_End.m_Pos.m_Kind == PointPos::OnVertex) ++nbDrops[element.m_End.m_Pos.m_Index];
  }
  const auto contributions = Contributions::CreateInstance(*terrain, VRKGetDefaultTolerance());
  ASSERT_EQ(contributions->Init(), S_OK);
  int nbAreas = 0;
  for (const int v : terrain->GetVertexIterator()) {
    if (!terrain->IsBoundaryVertex(v)) continue;
    VRKPolyPtr<VRKIPolyMesh> area;
    Contributions::ContributionPaths_t paths;
    const HRESULT status = contributions->Run(terrain->GetVertexPosition(v),
                                              terrain->GetFacetNeighborsOfVertex(v)[0], area, paths);
    // Cells are 10 × 10 with two triangles each, so dividing by 50 gives a number of triangles,
    // comparable with the number of drops. A refusal counts as no ground.
    const double found = status < 0 ? 0 : support::PlanArea(*area) / 50;  // in triangles
    EXPECT_NEAR(found, nbDrops[v], std::max(8.0, 0.1 * nbDrops[v])) << v;
    nbAreas += found > 20;
  }
  // Guards against an empty success: if no ground were found anywhere, vertices that few drops
  // reach would still pass the comparison above.
  EXPECT_GT(nbAreas, 20);
}

// A valley ends on an even slope, over which its water runs in a straight line from vertex to vertex.
TEST(ContributionsOfAPoint, AreThoseOfTheVertexFromWhichALineOfWaterComes) {
  const auto terrain = support::MakeMesh(support::Terrain(
      20, 40, 1, [](double x, double y) { return (y < 20 ? 0 : std::abs(x - 10)) + 0.1 * y; }));
  const auto contributions = Contributions::CreateInstance(*terrain, VRKGetDefaultTolerance());
  ASSERT_EQ(contributions->Init(), S_OK);
  for (const double y : {19.0, 18.0, 10.0, 1.0}) {  // the valley ends at the first
    const VRKMathPoint start{10, y, 0.1 * y};
    VRKPolyPtr<VRKIPolyMesh> area;
    Contributions::ContributionPaths_t paths;
    ASSERT_EQ(contributions->Run(start, FindTriangle(*terrain, start), area, paths), S_OK) << y;
    // The four starts share one answer, 20 * 20 - 10 = 390, because the even slope beside the line
    // sends its water down parallel to it and adds nothing.
    EXPECT_NEAR(support::PlanArea(*area), 20 * 20 - 0.1 * 10 * 10, 2) << y;
    // At y = 19 the start is itself the end of the valley, so no flow leads there. From further
    // down, Flows must hold the line of water that links the two.
    EXPECT_EQ(paths.Flows.empty(), y == 19) << y;
  }
}

// So long a line that a call for each of its vertices would not fit on the stack.
TEST(ContributionsOfAPoint, AreFoundAtTheEndOfALongLineOfWater) {
  constexpr int kLength = 12000;
  const auto terrain = support::MakeMesh(support::Terrain(
      4, kLength, 1, [](double x, double y) { return (y < kLength - 10 ? 0 : std::abs(x - 2)) + 0.1 * y; }));
  const auto contributions = Contributions::CreateInstance(*terrain, VRKGetDefaultTolerance());
  ASSERT_EQ(contributions->Init(), S_OK);
  VRKPolyPtr<VRKIPolyMesh> area;
  Contributions::ContributionPaths_t paths;
  const VRKMathPoint start{2, 1, 0.1};
  ASSERT_EQ(contributions->Run(start, FindTriangle(*terrain, start), area, paths), S_OK);
  // The valley takes up the last 10 rows and is 4 wide. The corners below the lines of steepest
  // ascent are just 0.1 * 2 * 2 = 0.4, well within the allowed 2.
  EXPECT_NEAR(support::PlanArea(*area), 4 * 10, 2);
}

// Only a point inside a triangle is moved to a side of it.
TEST(ContributionsOfAPoint, AreThoseOfAVertexWhenSnappingToo) {
  const auto terrain = support::MakeMesh(MakeValley());
  std::array<double, 2> found{};
  for (const bool isSnapping : {false, true}) {
    const auto contributions = Contributions::CreateInstance(*terrain, VRKGetDefaultTolerance());
    if (isSnapping)
      dynamic_cast<VRKPolyWatershedContributionsOperatorPriv&>(*contributions)
          .EnableSnappingOnTriangleBoundary();
    ASSERT_EQ(contributions->Init(), S_OK);
    // Rows have 21 vertices, so this is row 12, column 10, counted from 0: the point {0, 12} on
    // the valley floor.
    const int vertex = 21 * 12 + 11;  // in the valley
    for (const int t : terrain->GetFacetNeighborsOfVertex(vertex)) {
      VRKPolyPtr<VRKIPolyMesh> area;
      Contributions::ContributionPaths_t paths;
      ASSERT_EQ(contributions->Run(terrain->GetVertexPosition(vertex), t, area, paths), S_OK);
      // Summed over the triangles round the vertex, since the answer must not depend on which of
      // them is named.
      found[isSnapping] += support::PlanArea(*area);
    }
  }
  // A single run gives about 20 * 28 - 10 = 550, so this needs more than one triangle to have
  // answered.
  EXPECT_GT(found[0], 1000);
  EXPECT_EQ(found[0], found[1]);
}

// All ground round a pit drains to it; nothing drains to a peak, to a slope, or to a ridge.
TEST(ContributionsOfAPoint, TellWhereNothingComesDown) {
  const auto bowl = support::MakeMesh(
      support::Terrain(20, 20, 1, [](double x, double y) { return std::hypot(x - 10, y - 10.0); }));
  const auto hill = support::MakeMesh(
      support::Terrain(20, 20, 1, [](double x, double y) { return -std::hypot(x - 10, y - 10.0); }));
  // Row 10, column 10 of 21 vertices each, the middle of both terrains at {10, 10}.
  const int centre = 10 * 21 + 11;
  VRKPolyPtr<VRKIPolyMesh> area;
  Contributions::ContributionPaths_t paths;
  const auto run = [&](const VRKPolyPtr<VRKIPolyMesh>& terrain, const VRKMathPoint& point, int triangle) {
    const auto contributions = Contributions::CreateInstance(*terrain, VRKGetDefaultTolerance());
    EXPECT_EQ(contributions->Init(), S_OK);
    // Emptied before each run, so that an area found afterwards can only come from that run.
    area = {};
    return contributions->Run(point, triangle, area, paths);
  };
  EXPECT_EQ(run(bowl, {10, 10, 0}, bowl->GetFacetNeighborsOfVertex(centre)[0]), S_OK);
  EXPECT_NEAR(support::PlanArea(*area), 400, 1e-6);
  EXPECT_LT(run(hill, {10, 10, 0}, hill->GetFacetNeighborsOfVertex(centre)[0]), 0);
  const VRKMathPoint onSlope = VRKFacetCentroid(hill->GetTrianglePositions(99));
  EXPECT_LT(run(hill, onSlope, 99), 0);
  EXPECT_LT(run(hill, onSlope, 5), 0);  // outside that triangle
  // No triangle has the number 0, and the next one is far beyond the 800 of this terrain. Both
  // must be refused and not used as an index.
  EXPECT_LT(run(hill, onSlope, 0), 0);
  EXPECT_LT(run(hill, onSlope, 99999), 0);
  // The level middle is tilted, and the triangles there are split for it.
  const support::Shape plateau = support::Terrain(6, 6, 10, [](double x, double y) {
    // The vertices at 20, 30 and 40 in both directions get the height 15, which makes a level
    // square in the middle; the next ones out, at 10 and 50, are 20 high.
    return std::max({std::abs(x - 30), std::abs(y - 30), 15.0});
  });
  const auto level = support::MakeMesh(plateau);
  for (const double odd : {std::numeric_limits<double>::quiet_NaN(), VRKMathInfinite})
    for (int t = 1; t <= level->GetNbTriangles(); ++t) EXPECT_LT(run(level, {odd, 30, 15}, t), 0) << t;
  // The refusals must have left the area empty.
  EXPECT_FALSE(area);
  // This operator has not had its Init, and Run must say so by its status.
  EXPECT_LT(Contributions::CreateInstance(*hill, VRKGetDefaultTolerance())->Run(onSlope, 99, area, paths), 0);
}

// Level ground in the valley is tilted for the search only.
TEST(ContributionsOfAPoint, LieOnTheTerrain) {
  support::Shape valley = MakeValley();
  for (VRKMathPoint& p : valley.points) p.z = std::max(p.z, 3.0);
  const auto terrain = support::MakeMesh(valley);
  const auto contributions = Contributions::CreateInstance(*terrain, VRKGetDefaultTolerance());
  ASSERT_EQ(contributions->Init(), S_OK);
  VRKPolyPtr<VRKIPolyMesh> area;
  Contributions::ContributionPaths_t paths;
  // On the floor the level part reaches up to y = 30, where 0.1 y is 3. The start, 3.55 high, is
  // above it.
  const VRKMathPoint start{0, 35.5, 3.55};
  ASSERT_EQ(contributions->Run(start, FindTriangle(*terrain, start), area, paths), S_OK);
  for (const int v : area->GetVertexIterator()) {
    const VRKMathPoint p = area->GetVertexPosition(v);
    EXPECT_NEAR(p.z, std::max(3.0, std::abs(p.x) + 0.1 * p.y), 0.5) << p;
    EXPECT_GE(p.z, 3) << p;
  }
}

// The water of a clicked point leads there, also over level ground and from triangles that had to be split.
TEST(ContributionsOfAPoint, HoldTheClickedPointsWhoseWaterIsFollowed) {
  const auto terrain = support::MakeMesh(support::PlateauTerrain(24, 10, 60, 5, 3));
  const auto contributions = Contributions::CreateInstance(*terrain, VRKGetDefaultTolerance());
  ASSERT_EQ(contributions->Init(), S_OK);
  const auto& priv = dynamic_cast<VRKPolyWatershedContributionsOperatorPriv&>(*contributions);
  int nbAnswers = 0;
  for (int clicked = 1; clicked <= terrain->GetNbTriangles(); clicked += 7) {
    const auto [a, b, c] = terrain->GetTrianglePositions(clicked);
    // The weights are 0.42, 0.31 and 0.27, so the click is strictly inside the triangle and on
    // none of its sides.
    const VRKMathPoint point = a + 0.31 * (b - a) + 0.27 * (c - a);
    EXPECT_TRUE(priv.GetVertexPositionOnBoundary(point, clicked).m_Pos);
    Contributions::Path_t path;
    ASSERT_EQ(priv.GetFlowOpe()->Run(point, clicked, VRKPolyDropPathOnTerrainOperator::kDescending, path),
              S_OK);
    // The first step along an edge is where the water from the click joins a line of water; its
    // end is the point to ask about.
    const auto step =
        std::find_if(path.begin(), path.end(), [](const auto& s) { return s.m_Type == s.AlongEdge; });
    if (step == path.end()) continue;  // over the border
    ++nbAnswers;
    const int triangle = terrain->GetFacetNeighborsOfVertex(step->m_End.m_Pos.m_Index)[0];
    VRKPolyPtr<VRKIPolyMesh> area;
    Contributions::ContributionPaths_t paths;
    ASSERT_EQ(contributions->Run(step->m_End.m_Point, triangle, area, paths), S_OK);
    // The way back: the ground found for that point must hold the click from which the water came.
    // The search is in the area mesh, which has its own triangle numbers.
    EXPECT_NE(FindTriangle(*area, point), 0) << clicked;
  }
  // The terrain has 24 * 24 * 2 = 1152 triangles, so 165 are clicked; more than 100 must lead to a
  // comparison and not over the border.
  EXPECT_GT(nbAnswers, 100);
}

// Where level ground is tilted several times, parts of its triangles are split again. The places are the same
// ones whatever the units, and whatever resolution.
TEST(ContributionsOfAPoint, AreFoundOnLevelGroundInEveryUnit) {
  constexpr double kPart =
      78 * 78 / 4.0;  // of a cell: rounding decides between ways down that are equally steep
  support::Shape land = support::PlateauTerrain(60, 78, 50, 1, 1);
  // At heights near 1500 a double has fewer digits left for small differences between neighbours,
  // such as those from tilting.
  for (VRKMathPoint& p : land.points) p.z += 1500;
  std::vector<double> expected;
  struct Unit {
    double inPlan, height;
    std::optional<double> resolution = {};
  };
  // Without a resolution the tolerance is suggested from the terrain itself, so it can follow the
  // unit. The last unit repeats the first with a resolution of 0.
  for (const Unit& unit : {Unit{1, 1}, Unit{0.001, 0.001}, Unit{1 / 111320.0, 1}, Unit{1, 1, 0}}) {
    support::Shape shape = land;
    for (VRKMathPoint& p : shape.points) p = {unit.inPlan * p.x, unit.inPlan * p.y, unit.height * p.z};
    const auto terrain = support::MakeMesh(shape);
    const auto contributions = Contributions::CreateInstance(
        *terrain,
        unit.resolution ? VRKTolerance(*unit.resolution) : VRKPolyFlatAreaTilter::SuggestTolerance(*terrain));
    ASSERT_EQ(contributions->Init(), S_OK);
    std::vector<double> found;
    for (int v = 1; v <= terrain->GetNbVertices(); v += 17) {
      VRKPolyPtr<VRKIPolyMesh> area;
      Contributions::ContributionPaths_t paths;
      const bool isFound = contributions->Run(terrain->GetVertexPosition(v),
                                              terrain->GetFacetNeighborsOfVertex(v)[0], area, paths) >= 0;
      // Divided by the square of the unit, so that areas from all units compare directly with
      // those of the first.
      found.push_back(isFound ? support::PlanArea(*area) / (unit.inPlan * unit.inPlan) : 0);
    }
    // The first unit sets the expected values and is then compared with itself.
    if (expected.empty()) expected = found;
    EXPECT_GT(std::ranges::count_if(found, [](double size) { return size > 0; }), std::ssize(found) / 4);
    support::Tally same;
    // The greater of 1 % and a quarter cell of 1521 is allowed. The 1 % takes over above 152100,
    // that is 25 cells of 78 × 78.
    for (std::size_t i = 0; i < found.size(); ++i)
      same.Add(std::abs(found[i] - expected[i]) <= std::max(0.01 * expected[i], kPart), std::to_string(i));
    EXPECT_GE(same.GetShare(), 0.98) << unit.inPlan << ' ' << same.GetMissed();
  }
}

// A triangle that stands on an edge between others takes no ground away.
TEST(ContributionsOfAPoint, AreTheSameBesideAStrayTriangle) {
  const support::Shape hills = support::HillyTerrain(30, 10, 60, 3);
  support::Shape withStray = hills;
  withStray.points.push_back({155, 155, 300});
  // The first two corners are the vertices at {150, 150} and {160, 150}, the third is the new
  // point. As numbers start at 1, the size after adding the point is its number.
  withStray.triangles.push_back({15 * 31 + 16, 15 * 31 + 17, static_cast<int>(withStray.points.size())});
  const auto getAreas = [&](const support::Shape& shape) {
    const auto terrain = support::MakeMesh(shape);
    const auto contributions = Contributions::CreateInstance(*terrain, VRKGetDefaultTolerance());
    EXPECT_EQ(contributions->Init(), S_OK);
    std::vector<double> areas;  // −1 where no ground drains to the vertex
    // Goes up to the number of vertices without the stray one, so that both lists have the same
    // length and order.
    for (int v = 1; v <= static_cast<int>(hills.points.size()); ++v) {
      VRKPolyPtr<VRKIPolyMesh> area;
      Contributions::ContributionPaths_t paths;
      const HRESULT status = contributions->Run(terrain->GetVertexPosition(v),
                                                terrain->GetFacetNeighborsOfVertex(v)[0], area, paths);
      // Status and area must agree: an area is handed out exactly when the run has not failed.
      EXPECT_EQ(status >= 0, static_cast<bool>(area));
      areas.push_back(area ? support::PlanArea(*area) : -1);
    }
    return areas;
  };
  const std::vector<double> expected = getAreas(hills), areas = getAreas(withStray);
  // The comparison below means something only if both kinds occur, vertices with ground and
  // vertices without.
  EXPECT_GT(std::ranges::count(expected, -1), 0);
  EXPECT_GT(std::ranges::max(expected), 0);
  for (std::size_t i = 0; i < areas.size(); ++i) EXPECT_NEAR(areas[i], expected[i], 1e-6) << i;
}

TEST(ContributionsOfAPoint, StopWhenTheirObserverAsks) {
  const auto terrain = support::MakeMesh(MakeValley());
  VRKPolyPtr<VRKIPolyMesh> area;
  Contributions::ContributionPaths_t paths;
  const VRKMathPoint start{0, 12.37, 1.237};
  const int triangle = FindTriangle(*terrain, start);
  for (const int moment : {0, 1, 5, 50, 500, 5000}) {
    const auto contributions = Contributions::CreateInstance(*terrain, VRKGetDefaultTolerance());
    Interrupter observer(moment);
    contributions->SetObserver(&observer);
    // An interrupted Init still returns S_OK; that it is not finished shows in the Run that
    // follows, which must fail.
    ASSERT_EQ(contributions->Init(), S_OK);
    ASSERT_TRUE(observer.HasInterrupted()) << "later moments test nothing";
    EXPECT_LT(contributions->Run(start, triangle, area, paths), 0);
    // The same operator, with its observer still set, must recover by a second Init and keep
    // nothing of the half-done first one.
    ASSERT_EQ(contributions->Init(), S_OK);  // starts over
    EXPECT_EQ(contributions->Run(start, triangle, area, paths), S_OK);
  }
}

}  // namespace
