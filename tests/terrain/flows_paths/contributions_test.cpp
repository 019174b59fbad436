/*
 * Checks the ground that drains to a polyline or to a triangle, and what the operator refuses. For
 * a polyline, Run can be called directly and repeatedly on one instance; for a triangle, a
 * segmentation into basins comes first and Init must precede Run. Most expected areas are plain
 * geometry: on an even slope the ground is the strip above the line, as wide as the line and as
 * long as the way to the upper border. An interrupted Run returns S_OK without an area, so status
 * and area have to be looked at together.
 */
#include <gtest/gtest.h>

#include <cmath>

#include "VRKPolyBasinMergerOperator.h"
#include "VRKPolyFlatAreaTilter.h"
#include "VRKPolyWatershedContributionsOperator.h"
#include "VRKPolyWatershedContributorExtender.h"
#include "mesh/facet_geometry.h"
#include "mesh/mesh_copy.h"
#include "mesh_tools/triangle_tree.h"
#include "support/measures.h"
#include "terrain/interrupter.h"
#include "terrain/segmented_terrain.h"

namespace {

using Contributions = VRKPolyWatershedContributionsOperator;
using ContributionsPriv = VRKPolyWatershedContributionsOperatorPriv;

// The plane z = y over 40 × 40 cells: water runs straight towards y = 0. Turned, scaled and moved.
struct Slope {
  double angle = 0, scale = 1;
  VRKMathVector move{};
  // The cell size is 40 / cells, so the plane stays 40 × 40 whatever the number of cells. With 61
  // cells, about 0.656 wide, the grid lines fall elsewhere than with 40.
  support::Shape Make(int cells) const {
    const support::Shape plane =
        support::Terrain(cells, cells, 40.0 / cells, [](double, double y) { return y; });
    return support::Moved(support::Scaled(support::Turned(plane, {0, 0, 1}, angle), scale), move);
  }
  // Takes a place on the untouched plane to where Make puts it, in the same order: turn, scale,
  // move. The height is just that of the move, not that of the slope, so the result is good for
  // plan positions only.
  VRKMathPoint At(double x, double y) const {
    return VRKMathPoint{} +
           scale * VRKMathVector{std::cos(angle) * x - std::sin(angle) * y,
                                 std::sin(angle) * x + std::cos(angle) * y, 0} +
           move;
  }
};
// Values left out keep their defaults: the first slope is the plane as it is, the second is only
// turned. The last combines all three changes, with coordinates in the millions.
const std::vector<Slope> kSlopes{{}, {0.5}, {2, 100}, {4, 0.05}, {1, 10, {400000, 5000000, 30}}};

TEST(ContributionsOfAPolyline, AreTheStripAboveIt) {
  for (const Slope& slope : kSlopes)
    for (const int cells : {40, 61}) {
      SCOPED_TRACE(slope.angle);
      const auto terrain = support::MakeMesh(slope.Make(cells));
      const std::uint64_t stamp = terrain->GetStamp();
      // The tolerance grows with the scale, so that it stays the same part of a cell on all
      // slopes.
      const VRKTolerance tolerance(0.001 * slope.scale);
      const auto contributions = Contributions::CreateInstanceForPolyline(*terrain, tolerance);
      ASSERT_EQ(contributions->Init(), S_OK);
      const std::vector<VRKMathPoint> line{slope.At(10.3, 15.2), slope.At(25.7, 15.2)};
      for (int run = 0; run < 2; ++run) {  // the second one starts afresh
        VRKPolyPtr<VRKIPolyMesh> area;
        ASSERT_EQ(contributions->Run(line, area), S_OK);
        // The line is 25.7 - 10.3 = 15.4 wide and has 40 - 15.2 = 24.8 of slope above it, 381.92
        // before scaling.
        const double expected = 15.4 * 24.8 * slope.scale * slope.scale;
        EXPECT_NEAR(support::PlanArea(*area), expected, 0.02 * expected);
        // Ground above the line is at least 15.2 high before scaling. A vertex left at the bottom
        // of the trench would be lower than 15 and fail here.
        for (const auto& triangle : support::GetTriangles(*area))  // the trench is filled up again
          for (const VRKMathPoint& p : triangle) ASSERT_GT(p.z, slope.move.z + 15 * slope.scale);
      }
      std::vector<VRKMathPoint> inserted;
      ASSERT_EQ(contributions->GetInsertedPoints(inserted), S_OK);
      // Lines of the 40 cell grid cross this stretch at 11, 12 and so on to 25, which alone makes
      // 15 points, and the ends and diagonals add more.
      EXPECT_GT(inserted.size(), 15u);
      // The list must run from the first to the last end of the line. Heights are left out, as
      // those of the line are not on the terrain.
      EXPECT_LT(std::hypot(inserted.front().x - line[0].x, inserted.front().y - line[0].y),
                1e-4 * slope.scale);
      EXPECT_LT(std::hypot(inserted.back().x - line[1].x, inserted.back().y - line[1].y), 1e-4 * slope.scale);
      EXPECT_EQ(terrain->GetStamp(), stamp);
    }
}

// Valleys between slopes, 40 wide, rough enough for dozens of pits, asked as the header shows; of two side by
// side also the mouths, where their water leaves the terrain.
TEST(ContributionsOfAPolyline, ComeThroughPitsThatSpillOver) {
  const struct {
    int width;
    std::vector<std::pair<int, int>> places;
  } cases[] = {{40, {{20, 10}, {20, 30}, {20, 50}}}, {80, {{20, 0}, {60, 0}}}};
  for (const auto& [width, places] : cases) {
    const auto getHeight = [](double x, double y) {
      // The remainder repeats the valley every 40: floors at x = 20 and 60, ridges at 0, 40 and
      // 80. Sides fall by 0.5, the floor by 0.25.
      return 0.5 * std::abs(std::fmod(x, 40) - 20) + 0.25 * y;
    };
    const auto terrain =
        support::MakeMesh(support::WithNoise(support::Terrain(width, 80, 1, getHeight), 0.35, 1));
    const VRKTolerance tolerance = VRKGetDefaultTolerance();
    VRKPolyWatershedSegmentationData_t basins, merged;
    std::vector<int> bottoms;

    // Outlets are added to a copy. The terrain itself stays without them, and its bounding box is
    // used further down.
    const auto ground = VRKPolyMeshCopier::Copy(*terrain);
    support::AddOutlets(*ground);
    const auto watershed = VRKPolyWatershedSegmentationOperator::CreateInstance(*ground, tolerance);
    watershed->Run(basins);
    // Makes sure that the noise really left many pits; with few of them the spilling would hardly
    // be tested.
    EXPECT_GT(basins.m_Cells.size(), 50u);
    const auto merger = VRKPolyBasinMergerOperator::CreateInstance(*watershed->GetMesh(), basins);
    // Merging reads the basins and writes a second set. Both are needed later: the bottoms come
    // from the merged set, while the extender is given the basins from before.
    merger->MergeBasins(merged, terrain->GetBoundingBox().GetDiagonal());
    for (const auto& [bottom, basin] : merged.m_Cells) bottoms.push_back(bottom);
    const auto ways = VRKPolyWatershedPathExtender::CreateInstance(*merger, *watershed, bottoms, basins,
                                                                   tolerance, nullptr);
    // The ways have to be worked out before the loop, since each extender below reads them.
    ways->Run(0);
    const auto drained = Contributions::CreateInstanceForPolyline(*ground, tolerance);
    for (const auto& [x, y] : places) {
      SCOPED_TRACE(testing::Message() << x << ' ' << y);
      // A closed ring of 3 × 3 round the origin, with its first point repeated at the end; it is
      // then moved to each place. At the mouths, where y is 0, half of it is outside the terrain.
      const support::Shape square{
          {{-1.5, -1.5, 0}, {1.5, -1.5, 0}, {1.5, 1.5, 0}, {-1.5, 1.5, 0}, {-1.5, -1.5, 0}}, {}};
      const std::vector<VRKMathPoint> line = support::Moved(square, {1.0 * x, 1.0 * y, 0}).points;
      VRKPolyPtr<VRKIPolyMesh> area, all;
      ASSERT_EQ(drained->Run(line, area), S_OK);
      // The extender starts from the ground that drains directly and adds to it, so the result has
      // to hold that ground beforehand.
      all = area;
      ASSERT_EQ(VRKPolyWatershedContributorExtender::CreateInstance(drained.get(), line, *ways)
                    ->Run(*area, 0, all, true),
                S_OK);
      // Water comes down the valley by half of what it comes in from the sides.
      const double expected = 40 * (80 - y) - 0.5 * 20 * 20;
      // For y = 10 the whole is 40 * 70 - 200 = 2600. Directly the ring may get less than 520 of
      // it, as pits hold back the rest; with their spilling the result must come within 390 of the
      // whole.
      EXPECT_LT(support::PlanArea(*area), 0.2 * expected);
      EXPECT_NEAR(support::PlanArea(*all), expected, 0.15 * expected);
    }
  }
}

TEST(ContributionsOfAPolyline, ListPointsAsOftenAsTheLinePasses) {
  const auto terrain = support::MakeMesh(support::HillyTerrain(20, 10, 50, 1));
  const VRKMathPoint a{42, 51, 0}, b{143, 66, 0}, c{84, 137, 0};
  // A closed line, one that goes back over itself, and one that closes and then repeats its first
  // side.
  for (const std::vector<VRKMathPoint>& line : {std::vector{a, b, c, a}, {a, b, a}, {a, b, c, a, b}}) {
    const auto contributions = Contributions::CreateInstanceForPolyline(*terrain, VRKGetDefaultTolerance());
    VRKPolyPtr<VRKIPolyMesh> area;
    ASSERT_EQ(contributions->Run(line, area), S_OK);
    std::vector<VRKMathPoint> points;
    ASSERT_EQ(contributions->GetInsertedPoints(points), S_OK);
    const auto measure = [](const std::vector<VRKMathPoint>& path) {
      double length = 0;
      for (std::size_t i = 1; i < path.size(); ++i)
        length += std::hypot(path[i].x - path[i - 1].x, path[i].y - path[i - 1].y);
      return length;
    };
    // From a to b is 102.1 in plan, so there and back must measure 204.2. If the points of a side
    // passed twice were listed once, only half of that would come out.
    EXPECT_NEAR(measure(points), measure(line), 0.01);
  }
}

// A mark for missing data, in a vertex that no triangle uses or in a corner of the ground, changes nothing
// elsewhere.
TEST(ContributionsOfAPolyline, TakeNoMarkForGround) {
  support::Shape ground = support::HillyTerrain(20, 10, 50, 1);
  // The corner is made a peak in the reference as well, so that the third shape differs from it
  // only in how high that peak is.
  ground.points[0].z = 500;
  support::Shape leftover = ground, inUse = ground;
  // No triangle uses this point, yet its height would stretch any range taken over all vertices.
  leftover.points.push_back({100, 100, 1e20});
  inUse.points[0].z = 1e20;
  std::vector<double> areas;
  for (const support::Shape& shape : {ground, leftover, inUse}) {
    const auto terrain = support::MakeMesh(shape);
    VRKPolyPtr<VRKIPolyMesh> area;
    ASSERT_EQ(Contributions::CreateInstanceForPolyline(*terrain, VRKGetDefaultTolerance())
                  ->Run(std::vector<VRKMathPoint>{{42, 51, 0}, {143, 66, 0}}, area),
              S_OK);
    areas.push_back(support::PlanArea(*area));
    EXPECT_NEAR(areas.back(), areas[0], 1e-6 * areas[0]);
  }
}

TEST(ContributionsOfAPolyline, CutTheLineAtTheBorder) {
  support::Shape shape = Slope{}.Make(40), clockwise = shape;
  // Swapping two corners of each triangle reverses its direction seen from above; the ground must
  // be the same either way.
  for (auto& [a, b, c] : clockwise.triangles) std::swap(b, c);
  const struct {
    std::vector<VRKMathPoint> line;
    double width;
  } cases[] = {{{{10.3, 15.2, 0}, {60, 15.2, 0}}, 29.7},
               {{{-7, 15.2, 0}, {20, 15.2, 0}}, 20},
               {{{-7, 15.2, 0}, {60, 15.2, 0}}, 40}};
  // The line counts only where it is over the terrain. From 10.3 to the border at 40 remain 29.7,
  // from the border at 0 to 20 remain 20, and a line across both borders keeps the full 40.
  for (const support::Shape& plane : {shape, clockwise})
    for (const auto& [line, width] : cases) {
      SCOPED_TRACE(width);
      const auto terrain = support::MakeMesh(plane);
      const auto contributions = Contributions::CreateInstanceForPolyline(*terrain, VRKGetDefaultTolerance());
      VRKPolyPtr<VRKIPolyMesh> area;
      ASSERT_EQ(contributions->Run(line, area), S_OK);
      EXPECT_NEAR(support::PlanArea(*area), width * 24.8, 0.02 * width * 24.8);
    }
}

// Where a line crosses an exactly vertical wall, the vertices made on its two edges differ in the last digit.
// What drains to it from both sides lies on the terrain.
TEST(ContributionsOfAPolyline, CrossVerticalWalls) {
  // Between the rows y = 3 and y = 4 the height drops, at x = 0 from 4.7 to 2.7.
  support::Shape step =
      support::Terrain(6, 7, 1, [](double x, double y) { return (y < 3.5 ? 5 : 3.1) - 0.1 * y - 0.01 * x; });
  // Moving the rows from y = 4 on down by 1 puts the fourth on top of the third in plan. The cells
  // between them become a wall 2 high at y = 3.
  for (VRKMathPoint& p : step.points)
    if (p.y > 3.5) p.y -= 1;  // the wall was one cell wide
  // At these angles the wall runs along neither axis, so points on it are rounded in both
  // coordinates.
  for (const double turn : {0.1, 0.3, 0.7, 1.1}) {
    const support::Shape turned = support::Turned(step, {0, 0, 1}, turn);
    const auto terrain = support::MakeMesh(turned);
    const VRKPolyTriangleTree tree(*terrain);
    const auto contributions =
        Contributions::CreateInstanceForPolyline(*terrain, VRKPolyFlatAreaTilter::SuggestTolerance(*terrain));
    // Each of the 49 lines goes from y = 2.4 to 3.7 and so crosses the wall at y = 3, each time at
    // another place along it.
    for (int i = 1; i < 50; ++i) {
      const double x = 0.5 + 0.1 * i;
      const support::Shape line = support::Turned({{{x, 2.4, 0}, {x + 0.3, 3.7, 0}}, {}}, {0, 0, 1}, turn);
      VRKPolyPtr<VRKIPolyMesh> area;
      ASSERT_EQ(contributions->Run(line.points, area), S_OK) << turn << ' ' << x;
      ASSERT_TRUE(area) << turn << ' ' << x;
      // A triangle joined to the wrong one of two vertices at the same place would have its middle
      // off the terrain, which the distance in space shows.
      for (const auto& triangle : support::GetTriangles(*area))
        EXPECT_LT(tree.GetClosest(VRKFacetCentroid(triangle)).distance, 1e-6) << turn << ' ' << x;
    }
  }
}

// Foot and top of its walls stand at one place, seen from above, whichever of their triangles comes first.
TEST(ContributionsOfAPolyline, OfTheOutlineOfAHouseAreItsRoofAndTheGroundAboveIt) {
  const support::Shape slope = support::Terrain(15, 15, 1, [](double, double y) { return 0.1 * y; });
  support::Shape house = support::WithBlock(slope, 15, 5, 9, 8);
  const support::Shape outline{{{5, 5, 0}, {9, 5, 0}, {9, 9, 0}, {5, 9, 0}, {5, 5, 0}}, {}};
  // The roof is level at exactly 8, so heights can be compared for equality. Corner numbers start
  // at 1, hence the minus 1.
  const auto isOnRoof = [&](const std::array<int, 3>& triangle) {
    return std::ranges::all_of(triangle, [&](int v) { return house.points[v - 1].z == 8; });
  };
  for (const bool isRoofFirst : {false, true}) {
    // Brings the roof triangles to the front, or in the other round all the others, and keeps the
    // order within both groups. The shape is the same, only the numbering changes.
    std::ranges::stable_partition(house.triangles, [&](const auto& t) { return isOnRoof(t) == isRoofFirst; });
    for (const double turn : {0.0, 0.3, 1.0}) {
      const auto terrain = support::MakeMesh(support::Turned(house, {0, 0, 1}, turn));
      const auto contributions = Contributions::CreateInstanceForPolyline(
          *terrain, VRKPolyFlatAreaTilter::SuggestTolerance(*terrain));
      VRKPolyPtr<VRKIPolyMesh> area;
      ASSERT_EQ(contributions->Run(support::Turned(outline, {0, 0, 1}, turn).points, area), S_OK);
      // The roof gives 4 * 4 = 16 and the ground between the house and the upper border 4 * 6 =
      // 24, together 40.
      EXPECT_NEAR(support::PlanArea(*area), 4 * 10, 2) << isRoofFirst << ' ' << turn;
    }
  }
}

// Points measured along its sides stand beside the lines from corner to corner by a hair, which leaves
// slivers.
TEST(ContributionsOfAPolyline, OfTheOutlineOfAPitAreItsFloorAndTheGroundAboveIt) {
  const support::Shape slope = support::Terrain(15, 15, 1, [](double, double y) { return 0.1 * y; }),
                       pit = support::WithBlock(slope, 15, 5, 9, -4),
                       outline{{{5, 5, 0}, {9, 5, 0}, {9, 9, 0}, {5, 9, 0}, {5, 5, 0}}, {}};
  for (double turn = 0.05; turn < 1.5; turn += 0.05) {
    // Pit and outline are turned and rounded alike, so their corners still agree exactly; the
    // points between the corners are those that leave the straight line.
    const auto terrain = support::MakeMesh(support::Rounded(support::Turned(pit, {0, 0, 1}, turn), 4));
    const auto contributions =
        Contributions::CreateInstanceForPolyline(*terrain, VRKPolyFlatAreaTilter::SuggestTolerance(*terrain));
    VRKPolyPtr<VRKIPolyMesh> area;
    ASSERT_EQ(contributions->Run(support::Rounded(support::Turned(outline, {0, 0, 1}, turn), 4).points, area),
              S_OK)
        << turn;
    // As for the house, 16 for the floor of the pit and 24 for the slope above it.
    EXPECT_NEAR(support::PlanArea(*area), 4 * 10, 2) << turn;
  }
}

// Water on level ground runs to the nearest way off it: the line, or the border. Those of a short line lie
// between two parabolas at each end.
TEST(ContributionsOfAPolyline, AreTheNearerGroundWhereAllIsLevel) {
  const auto terrain = MakeMesh(support::Patch(400, 100, 40, 10));
  // The long line is 50 from both long borders, so half of the 400 × 100 is nearer to it. At each
  // end of the short one, ground is nearer where its distance to the line from 50 is below 25 - x²
  // / 100, out to x = 50, which makes 5000 / 3.
  const struct {
    std::vector<VRKMathPoint> line;
    double expected, cells;  // one row of these may be off
  } cases[]{{{{1, 50, 0}, {399, 50, 0}}, 400 * 50, 40},
            {{{200, 50, 0}, {210, 50, 0}}, 10 * 50 + 2 * 5000 / 3.0, 10}};
  for (const auto& [line, expected, cells] : cases) {
    VRKPolyPtr<VRKIPolyMesh> area;
    ASSERT_EQ(Contributions::CreateInstanceForPolyline(*terrain, VRKGetDefaultTolerance())->Run(line, area),
              S_OK);
    // Cells are 10 × 10, so a row of 40 allows 4000 on 20000, and a row of 10 allows 1000 on about
    // 3833.
    EXPECT_NEAR(support::PlanArea(*area), expected, cells * 100);
  }
}

// A terrace is tilted so that its water runs, and the line is sunk, with all that lies between its points
// where it closes or crosses itself; the answer has the terrain's own heights again.
TEST(ContributionsOfAPolyline, LieOnTheTerrain) {
  // Level at 20 from y = 20 to y = 26, and rising by 1 for each 1 again above and below.
  const auto height = [](double y) { return y < 20 ? y : std::max(20.0, y - 6); };
  const auto terrain =
      support::MakeMesh(support::Terrain(40, 40, 1, [&](double, double y) { return height(y); }));
  // One operator serves all three lines, so what it sank for one must not show in the next.
  const auto contributions = Contributions::CreateInstanceForPolyline(*terrain, VRKGetDefaultTolerance());
  const std::vector<std::vector<VRKMathPoint>> lines{
      {{10.3, 15.2, 0}, {25.7, 15.2, 0}},
      {{12.6, 14.5, 0}, {18, 15.2, 0}, {13.4, 16.1, 0}, {29.4, 14.2, 0}, {12.6, 14.5, 0}},
      {{27.7, 13.9, 0}, {23.3, 12.8, 0}, {28.8, 7.4, 0}, {11.1, 15.3, 0}}};
  for (const std::vector<VRKMathPoint>& line : lines) {
    VRKPolyPtr<VRKIPolyMesh> area;
    ASSERT_EQ(contributions->Run(line, area), S_OK);
    EXPECT_GT(support::PlanArea(*area), 100);
    for (const int v : area->GetVertexIterator()) {
      const VRKMathPoint p = area->GetVertexPosition(v);
      // The breaks at y = 20 and y = 26 are on grid rows, so the mesh follows this function
      // exactly, and vertices made inside a cell can be held to it as strictly as the others.
      EXPECT_NEAR(p.z, height(p.y), 1e-6) << p;
    }
  }
}

TEST(ContributionsOfATriangle, AreTheStripAboveItsLowerSides) {
  for (const Slope& slope : kSlopes) {
    SCOPED_TRACE(slope.angle);
    const auto [terrain, mesh, watershed, basins] =
        SegmentedTerrain(slope.Make(40), VRKTolerance(0.001 * slope.scale));
    // The operator is given basins worked out beforehand, and its triangle numbers are those of
    // the segmented terrain.
    const auto contributions = Contributions::CreateInstance2(*terrain, *watershed, basins);
    VRKPolyPtr<VRKIPolyMesh> area;
    std::map<int, double> shares;
    EXPECT_LT(contributions->Run(801, area, shares), 0);  // before Init
    ASSERT_EQ(contributions->Init(), S_OK);
    for (const int row : {0, 10, 30})
      for (const int isUpper : {0, 1}) {  // above the diagonal of its cell
        // Cells count along the rows, two triangles in each, from number 1. Row 10 with the upper
        // half gives 2 * 417 + 1 + 1 = 836.
        const int triangle = 2 * (40 * row + 17) + isUpper + 1;
        ASSERT_EQ(contributions->Run(triangle, area, shares), S_OK);
        // The strip is one cell wide. From row 10 it is 30 for the lower triangle and 29.5 for the
        // upper one, as the lower half of that cell is below its diagonal.
        const double expected = (40 - row - 0.5 * isUpper) * slope.scale * slope.scale;
        EXPECT_NEAR(support::PlanArea(*area), expected, 0.011 * expected);
      }
    area = {};
    EXPECT_LT(contributions->Run(0, area, shares), 0);
    EXPECT_LT(contributions->Run(99999, area, shares), 0);
    // Each split of the edge from vertex 1 adds triangles, and the vertex it returns is the end of
    // the next edge. This goes on until the terrain has a number that the mesh does not reach.
    for (int end = 2; terrain->GetMaxTriangleIndex() <= mesh->GetMaxTriangleIndex();)
      end = terrain->SplitBar(1, end);
    // The triangle exists, but it came after the segmentation, so there is no basin to look in.
    EXPECT_LT(contributions->Run(terrain->GetMaxTriangleIndex(), area, shares), 0);  // in no basin
    EXPECT_FALSE(area);
  }
}

// In degrees, with gentle ground below steep one: the narrow triangles round the pit still have their slope.
TEST(ContributionsOfATriangle, CrossGentleGround) {
  // The two slopes meet near y = 20.02, so the asked triangle in row 10 is on the gentle part and
  // part of its water comes down from the steep one.
  support::Shape shape =
      support::Terrain(40, 40, 1, [](double, double y) { return std::max(0.003 * y, 3 * (y - 20)); });
  constexpr double kUnit = 1e-5;
  // Only the plan is scaled and heights stay, so slopes become 100000 times steeper and the cells
  // very small.
  for (VRKMathPoint& p : shape.points) p = {kUnit * p.x, kUnit * p.y, p.z};
  const auto terrain = support::MakeMesh(shape);
  const VRKTolerance tolerance = VRKPolyFlatAreaTilter::SuggestTolerance(*terrain);
  const auto watershed = VRKPolyWatershedSegmentationOperator::CreateInstance(*terrain, tolerance);
  VRKPolyWatershedSegmentationData_t basins;
  ASSERT_EQ(watershed->Run(basins), S_OK);
  const auto contributions = Contributions::CreateInstance2(*terrain, *watershed, basins);
  ASSERT_EQ(contributions->Init(), S_OK);
  VRKPolyPtr<VRKIPolyMesh> area;
  std::map<int, double> shares;
  // Row 10, column 17, the lower triangle. Its strip is 40 - 10 = 30 cells, once the area is
  // divided by the square of the unit.
  ASSERT_EQ(contributions->Run(2 * (40 * 10 + 17) + 1, area, shares), S_OK);
  EXPECT_NEAR(support::PlanArea(*area) / (kUnit * kUnit), 30, 0.4);
}

TEST(ContributionsOfATriangle, StopWhenTheirObserverAsks) {
  Interrupter observer(20);
  const SegmentedTerrain land(support::HillyTerrain(30, 10, 60, 3));
  const auto contributions = Contributions::CreateInstance2(*land.terrain, *land.watershed, land.data);
  ASSERT_EQ(contributions->Init(), S_OK);
  // Set after Init, so that the interruption falls into Run.
  contributions->SetObserver(&observer);
  std::map<int, double> shares;
  for (const bool isInterrupted : {true, false}) {
    VRKPolyPtr<VRKIPolyMesh> area;
    ASSERT_EQ(contributions->Run(900, area, shares), S_OK);
    // The first run is cut short and leaves no area, though it returns S_OK. The second goes
    // through on the same operator, without another Init.
    EXPECT_EQ(!area, isInterrupted);
  }
}

// Every triangle listed again, or stray ones over their neighbours: each place has the ground that it has
// without, also asked at the copy.
TEST(Contributions, TakeTrianglesTooMany) {
  const support::Shape once = support::PlateauTerrain(20, 10, 20, 2, 4);
  support::Shape twice = once, withStrays = once;
  twice.triangles.insert(twice.triangles.end(), once.triangles.begin(), once.triangles.end());
  // Every 44th vertex from 45 to 397 gets a triangle to its neighbours in the row and in the next
  // one, 9 in all. Rows have 21 vertices, so v + 21 is straight above v.
  for (int v = 45; v < 400; v += 44) withStrays.triangles.push_back({v, v + 1, v + 21});
  const int nbOnce = static_cast<int>(once.triangles.size());
  // The offset is added to the triangle numbers asked. With the number of triangles in one set, it
  // names the copy in place of the first.
  const auto getAreas = [](const support::Shape& shape, int offset) {
    const VRKTolerance tolerance = VRKGetDefaultTolerance();
    const auto [terrain, mesh, watershed, basins] = SegmentedTerrain(shape);
    const auto ofTriangle = Contributions::CreateInstance2(*terrain, *watershed, basins);
    const auto ofPoint = Contributions::CreateInstance(*terrain, tolerance);
    EXPECT_EQ(ofTriangle->Init(), S_OK);
    EXPECT_EQ(ofPoint->Init(), S_OK);
    std::vector<double> areas;
    // The area comes by reference, so add reads what Run has put there, although both stand in the
    // same call. A refusal is noted as -1 and has to agree between the shapes too.
    const auto add = [&](HRESULT status, const VRKPolyPtr<VRKIPolyMesh>& area) {
      areas.push_back(status == S_OK ? support::PlanArea(*area) : -1);
    };
    for (int t = 1; t <= 800; t += 23) {
      VRKPolyPtr<VRKIPolyMesh> above, below, along;
      std::map<int, double> shares;
      add(ofTriangle->Run(t + offset, above, shares), above);
      Contributions::ContributionPaths_t paths;
      // Positions are read at t and not at the copy; both have the same corners, so the point also
      // lies in triangle t + offset.
      const std::array<VRKMathPoint, 3> p = terrain->GetTrianglePositions(t);
      add(ofPoint->Run(p[0], t + offset, below, paths), below);
      add(Contributions::CreateInstanceForPolyline(*terrain, tolerance)
              ->Run(std::array{Lerp(p[0], p[1], 0.3), VRKMathPoint{101, 102, 0}}, along),
          along);
    }
    return areas;
  };
  const std::vector<double> expected = getAreas(once, 0);
  // 35 triangles with three questions each make 105 answers. More than 70 must have ground, so
  // that the comparison is not one of refusals.
  EXPECT_GT(std::count_if(expected.begin(), expected.end(), [](double area) { return area > 0; }), 70);
  for (const auto& [shape, offset] : {std::pair(twice, 0), {twice, nbOnce}, {withStrays, 0}}) {
    const std::vector<double> areas = getAreas(shape, offset);
    for (std::size_t i = 0; i < areas.size(); ++i) EXPECT_NEAR(areas[i], expected[i], 1e-6) << i;
  }
}

TEST(Contributions, RefuseWhatTheyAreNotMadeFor) {
  class Interruption final : public VRKIPolyOperatorObserver {
   public:
    // Says yes at exactly one call, the one that brings the countdown to 0. Later calls go below 0
    // and say no, so an operator that does not remember the interruption would carry on.
    bool IsInterrupted() override { return --m_Countdown == 0; }
    int m_Countdown = 0;
  };
  const auto terrain = support::MakeMesh(Slope{}.Make(10));
  const auto ofPolyline = Contributions::CreateInstanceForPolyline(*terrain, VRKGetDefaultTolerance());
  VRKPolyPtr<VRKIPolyMesh> area;
  Contributions::ContributionPaths_t paths;
  std::map<int, double> shares;
  // An instance made for a polyline answers neither for a point nor for a triangle; both have to
  // fail by status.
  EXPECT_LT(ofPolyline->Run({1, 1, 1}, 1, area, paths), 0);
  EXPECT_LT(ofPolyline->Run(1, area, shares), 0);
  EXPECT_LT(ofPolyline->Run(std::vector<VRKMathPoint>{{-5, -5, 0}, {-9, 7, 0}}, area), 0);  // off the terrain
  // An empty line is no mistake, unlike one that misses the terrain altogether.
  EXPECT_EQ(ofPolyline->Run({}, area), S_OK);
  const auto& priv = dynamic_cast<const ContributionsPriv&>(*ofPolyline);
  EXPECT_EQ(priv.GetFlowOpe(), nullptr);
  EXPECT_FALSE(priv.GetVertexPositionOnBoundary({1, 1, 1}, 1).m_Pos);

  // An interruption at any moment, told only once, gives no result and no failure.
  Interruption observer;
  ofPolyline->SetObserver(&observer);
  const std::vector<VRKMathPoint> line{{10, 15, 0}, {25, 15, 0}};
  for (const int moment : {1, 2, 5, 20, 100, 300}) {
    observer.m_Countdown = moment;
    EXPECT_EQ(ofPolyline->Run(line, area), S_OK);
    // Still above 0 means that the run ended before this moment came. It was then never
    // interrupted, and later moments would not be reached either.
    if (observer.m_Countdown > 0) break;
    EXPECT_FALSE(area) << moment;
  }
  // Starting at 0, the first call already goes to -1, so this run is not interrupted and must give
  // the whole answer after all the broken ones.
  observer.m_Countdown = 0;
  EXPECT_EQ(ofPolyline->Run(line, area), S_OK);
  EXPECT_TRUE(area);

  // A terrain of one triangle, of which a part drains to the line.
  const auto single = VRKIPolyMesh::New(std::vector<VRKMathPoint>{{0, 0, 0}, {10, 0, 0}, {5, 10, 10}},
                                        std::vector<std::array<int, 3>>{{1, 2, 3}});
  area = {};
  EXPECT_EQ(Contributions::CreateInstanceForPolyline(*single, VRKGetDefaultTolerance())
                ->Run(std::vector<VRKMathPoint>{{4, 2, 0}, {6, 2, 0}}, area),
            S_OK);
  // Between x = 4 and 6 the sides of the triangle are at y = 8 at the edges and 10 in the middle.
  // A box of 2 * 8 above y = 2 loses two corners of 1 each, which leaves 14.
  EXPECT_NEAR(support::PlanArea(*area), 2 * 8 - 2, 0.3);
}

}  // namespace
