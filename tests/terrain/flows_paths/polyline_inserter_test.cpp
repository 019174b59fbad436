#include "flows_paths/polyline_inserter.h"

#include <gtest/gtest.h>

#include <random>
#include <set>

#include "mesh/mesh_copy.h"
#include "mesh_tools/checks.h"
#include "mesh_tools/triangle_tree.h"
#include "support/measures.h"
#include "support/terrains.h"

namespace {

using Inserter = VRKPolyPolylineMeshInserterOperatorImpl;
using Polyline = std::vector<VRKMathPoint2D>;

double LengthInPlan(const VRKMathPoint& a, const VRKMathPoint& b) {
  return std::hypot(b.x - a.x, b.y - a.y);
}

struct TerrainUnderTest {
  VRKPolyPtr<VRKIPolyMesh> mesh;
  VRKPolyTriangleTree tree;
  double area;
  int euler;
  explicit TerrainUnderTest(const support::Shape& shape)
      : mesh(support::MakeMesh(shape)),
        tree(*mesh),
        area(support::PlanArea(*mesh)),
        euler(support::EulerNumber(*mesh)) {}
};

double LengthOf(const Polyline& line) {
  double length = 0;
  for (std::size_t i = 1; i < line.size(); ++i) length += (line[i] - line[i - 1]).Norm();
  return length;
}

// Inserts a line into a copy and checks everything that must hold afterwards. The expected length is that of
// the part on the terrain.
void ExpectInserted(const TerrainUnderTest& terrain, const Polyline& line, double expected) {
  const auto mesh = VRKPolyMeshCopier::Copy(*terrain.mesh);
  Inserter inserter(*mesh, VRKGetDefaultTolerance());
  ASSERT_EQ(inserter.Insert(line), S_OK);

  ASSERT_NEAR(support::PlanArea(*mesh), terrain.area, 1e-9 * terrain.area);
  ASSERT_EQ(support::EulerNumber(*mesh), terrain.euler);
  ASSERT_EQ(VRKPolyMeshChecker::Run(*mesh).nbNonManifoldBars, 0);
  ASSERT_EQ(VRKPolyMeshConsistentOrientationChecker::Check(*mesh), 0);
  const VRKMathBox box = mesh->GetBoundingBox();
  const double rounding = 1e-11 * box.GetDiagonal() + 4e-16 * (box.GetHighLimit() - VRKMathPoint{}).Norm();
  for (int v = terrain.mesh->GetNbVertices() + 1; v <= mesh->GetNbVertices(); ++v)
    ASSERT_LT(terrain.tree.GetClosest(mesh->GetVertexPosition(v)).distance, rounding);

  // The vertices on the line are joined by edges, and these are as long as the line.
  double length = 0;
  for (const std::vector<int>& path : inserter.GetVerticesOnPolyline())
    for (std::size_t i = 1; i < path.size(); ++i) {
      ASSERT_TRUE(mesh->IsEdge(path[i - 1], path[i]));
      length += LengthInPlan(mesh->GetVertexPosition(path[i - 1]), mesh->GetVertexPosition(path[i]));
    }
  ASSERT_NEAR(length, expected, 1e-6 * std::max(1.0, expected));
}

TEST(PolylineInserter, InsertsRandomLinesWithoutATear) {
  std::mt19937 random(1);
  const support::Shape ground = support::RandomTerrain(20, 1, 3, 5);
  support::Shape doubled = ground;  // some points
  for (std::size_t i = 25; i < 410; i += 35) doubled.points[i] = doubled.points[i + 1];
  for (const auto& [shape, move] : {std::pair{ground, VRKMathVector{}},
                                    {ground, {400000, 5000000, 100}},
                                    {support::Inverted(ground), {}},
                                    {support::WithBlock(ground, 20, 6, 13, 9), {400000, 5000000, 100}},
                                    {doubled, {}}}) {
    const TerrainUnderTest terrain(support::Moved(shape, move));
    std::uniform_real_distribution<double> place(0.01, 19.99);
    for (int i = 0; i < 300; ++i) {
      Polyline line(2 + i % 9);
      for (VRKMathPoint2D& p : line) p = {place(random) + move.x, place(random) + move.y};
      if (i % 4 == 0) line.push_back(line.front());                             // closed
      if (i % 4 == 1) line.insert(line.end(), line.rbegin() + 1, line.rend());  // and back on itself
      ASSERT_NO_FATAL_FAILURE(ExpectInserted(terrain, line, LengthOf(line))) << i;
    }
  }
}

// Ends and crossings on vertices, edges and the border: where an exact comparison would lose its way.
TEST(PolylineInserter, InsertsLinesBetweenGridPoints) {
  std::mt19937 random(2);
  const support::Shape ground = support::RandomTerrain(12, 1, 3, 6);
  for (const auto& [shape, angle] :
       {std::pair{ground, 0.0}, {ground, 0.4}, {support::WithBlock(ground, 12, 3, 8, 9), 0.4}}) {
    const TerrainUnderTest terrain(support::Turned(shape, {0, 0, 1}, angle));
    for (int i = 0; i < 600; ++i) {
      Polyline line(2 + i % 12);
      for (VRKMathPoint2D& p : line) {
        const double x = static_cast<double>(random() % 49u) / 4, y = static_cast<double>(random() % 49u) / 4;
        p = {std::cos(angle) * x - std::sin(angle) * y, std::sin(angle) * x + std::cos(angle) * y};
      }
      ASSERT_NO_FATAL_FAILURE(ExpectInserted(terrain, line, LengthOf(line))) << i;
    }
  }
}

// Foot, eaves and ridges of their common walls are one line, seen from above.
TEST(PolylineInserter, InsertsLinesAlongWallsBetweenHouses) {
  std::mt19937 random(4);
  for (int street = 0; street < 40; ++street) {
    std::array<int, 10> heights{};
    for (std::size_t i = 2; i < 8; ++i) heights[i] = static_cast<int>(random() % 5u);
    const support::Shape shape =
        support::Blocks(10, 6, [&](int i, int j) { return j == 2 || j == 3 ? heights[i] : 0; });
    const double angle = 0.1 * street;
    const TerrainUnderTest terrain(support::Turned(shape, {0, 0, 1}, angle));
    for (int i = 0; i < 50; ++i) {
      Polyline line(2 + i % 5);
      for (VRKMathPoint2D& p : line) {
        const double x = 2 + random() % 7u, y = static_cast<double>(random() % 13u) / 2;
        p = {std::cos(angle) * x - std::sin(angle) * y, std::sin(angle) * x + std::cos(angle) * y};
      }
      ASSERT_NO_FATAL_FAILURE(ExpectInserted(terrain, line, LengthOf(line))) << street << ' ' << i;
    }
  }
}

// What drains to the outline of a house comes from the ground, too. Here a point on the higher eaves leads
// the line up.
TEST(PolylineInserter, ComesBackToTheGroundBehindTwoHouses) {
  const support::Shape shape = support::Blocks(2, 3, [](int i, int j) { return j == 1 ? 1 + i : 0; });
  const auto mesh = support::MakeMesh(shape);
  const auto find = [&](const VRKMathPoint& p) {
    return static_cast<int>(std::ranges::find(shape.points, p) - shape.points.begin()) + 1;
  };
  mesh->SetVertexPosition(mesh->SplitBar(find({1, 1, 2}), find({1, 2, 2})), {1, 1.5, 2});
  for (const double height : {0.0, 1.0})  // points on the upright edge touch nothing but walls
    mesh->SetVertexPosition(mesh->SplitBar(find({1, 2, height}), find({1, 2, height + 1})),
                            {1, 2, height + 0.5});
  Inserter inserter(*mesh, VRKGetDefaultTolerance());
  ASSERT_EQ(inserter.Insert({{1, 1}, {1, 2}}), S_OK);
  EXPECT_EQ(inserter.GetVerticesOnPolyline()[0].back(), find({1, 2, 0}));
}

// In a turned town those on one upright edge differ in the last digits of their places.
TEST(PolylineInserter, PassesPointsHalfWayUpWalls) {
  std::mt19937 random(1);
  for (int town = 0; town < 20; ++town) {
    const double angle = 0.1 * town;
    const support::Shape shape = support::Blocks(6, 6, [](int i, int j) { return i * 5 % 4 + j * 2 % 3; });
    const auto mesh = support::MakeMesh(support::Turned(shape, {0, 0, 1}, angle));
    for (int i = 0; i < 300; ++i) {
      const int triangle = 1 + static_cast<int>(random() % static_cast<unsigned>(mesh->GetNbTriangles()));
      const int a = mesh->GetTriangle(triangle)[i % 3], b = mesh->GetTriangle(triangle)[(i + 1) % 3];
      const VRKMathPoint p = Lerp(mesh->GetVertexPosition(a), mesh->GetVertexPosition(b), 0.3);
      mesh->SetVertexPosition(mesh->SplitBar(a, b), p);
    }
    for (int i = 0; i < 20; ++i) {
      Polyline line(2);
      for (VRKMathPoint2D& p : line) {
        const double x = random() % 7u, y = random() % 7u;
        p = {std::cos(angle) * x - std::sin(angle) * y, std::sin(angle) * x + std::cos(angle) * y};
      }
      const auto copy = VRKPolyMeshCopier::Copy(*mesh);
      EXPECT_EQ(Inserter(*copy, VRKGetDefaultTolerance()).Insert(line), S_OK) << town << ' ' << i;
    }
  }
}

// Measured to a millimetre, the top of a wall may stand before its foot: on the wall the line runs backwards.
TEST(PolylineInserter, CrossesWallsThatHangOver) {
  support::Shape shape = support::Blocks(3, 3, [](int i, int j) { return i == 1 && j == 1 ? 2 : 0; });
  for (VRKMathPoint& p : shape.points) p.y += 0.001 * p.z;
  for (const Polyline& line : {Polyline{{1.4, 0.3}, {1.6, 2.8}}, Polyline{{1.6, 2.8}, {1.4, 0.3}}}) {
    const auto mesh = support::MakeMesh(shape);
    Inserter inserter(*mesh, VRKGetDefaultTolerance());
    ASSERT_EQ(inserter.Insert(line), S_OK);
    const VRKMathPoint end = mesh->GetVertexPosition(inserter.GetVerticesOnPolyline()[0].back());
    EXPECT_NEAR(end.y, line[1].y, 1e-9);
  }
}

// The length of a segment inside a square from (0, 0) (Liang and Barsky 1984).
double LengthInSquare(const VRKMathPoint2D& a, const VRKMathPoint2D& b, double side) {
  double from = 0, to = 1;
  for (const auto& [p, q] : {std::pair{a.x, b.x}, {a.y, b.y}})
    for (const double limit : {0.0, side}) {
      const double t = (limit - p) / (q - p);
      ((q > p) == (limit == 0) ? from : to) = (q > p) == (limit == 0) ? std::max(from, t) : std::min(to, t);
    }
  return std::max(0.0, to - from) * (b - a).Norm();
}

// Points of the line lie on all sides of the terrain, and segments may miss it.
TEST(PolylineInserter, CutsTheLineAtTheBorder) {
  std::mt19937 random(3);
  const support::Shape ground = support::PlateauTerrain(20, 1, 6, 1, 5);
  std::uniform_real_distribution<double> place(-15, 35);
  for (const auto& [shape, angle] :
       {std::pair{ground, 0.0}, {support::Inverted(ground), 0.0}, {ground, 0.7}}) {
    const TerrainUnderTest terrain(support::Turned(shape, {0, 0, 1}, angle));
    const auto turn = [&](const VRKMathPoint2D& p) {
      return VRKMathPoint2D{std::cos(angle) * p.x - std::sin(angle) * p.y,
                            std::sin(angle) * p.x + std::cos(angle) * p.y};
    };
    for (int i = 0; i < 300; ++i) {
      Polyline line{{10, 10.3}};
      double length = 0;
      for (int k = 0; k <= i % 7; ++k) {
        line.push_back({place(random), place(random)});
        length += LengthInSquare(line[k], line[k + 1], 20);
      }
      std::transform(line.begin(), line.end(), line.begin(), turn);
      ASSERT_NO_FATAL_FAILURE(ExpectInserted(terrain, line, length)) << i;
    }
  }
}

// Tiles read into one mesh have points of their own along the seam, or reach over into each other. Lines run
// across and along the seams, end there, and pass the corner where all four meet.
TEST(PolylineInserter, GoesOnInTheNextPieceOfTheTerrain) {
  std::mt19937 random(5);
  for (const int cells : {1, 4})
    for (const double overlap : {0.0, 1e-7, 1.3}) {
      const support::Shape tile = support::RandomTerrain(cells, 4.0 / cells, 1, 5);
      const support::Shape row = support::Joined(tile, support::Moved(tile, {4 - overlap, 0, 0}));
      const support::Shape whole = support::Joined(row, support::Moved(row, {0, 4 - overlap, 0}));
      const double angle = 0.4 * (cells - 1);
      const TerrainUnderTest terrain(support::Turned(whole, {0, 0, 1}, angle));
      for (int i = 0; i < 300; ++i) {
        Polyline line(2 + i % 5);
        for (VRKMathPoint2D& p : line) {
          const double x = static_cast<double>(random() % 14u) / 2,
                       y = static_cast<double>(random() % 14u) / 2;
          p = {std::cos(angle) * x - std::sin(angle) * y, std::sin(angle) * x + std::cos(angle) * y};
        }
        ASSERT_NO_FATAL_FAILURE(ExpectInserted(terrain, line, LengthOf(line))) << overlap << ' ' << i;
      }
    }

  // Three tiles of two triangles each: the line takes more steps than there are triangles.
  const support::Shape tile = support::Patch(1, 1, 1, 1), next = support::Moved(tile, {1, 0, 0});
  const TerrainUnderTest row(support::Joined(support::Joined(tile, next), support::Moved(next, {1, 0, 0})));
  ExpectInserted(row, {{0.1, 0.4}, {2.9, 0.6}}, std::hypot(2.8, 0.2));
}

// A point that lies below a lake by the last digit of its height would be a pit.
TEST(PolylineInserter, KeepsLevelGroundLevel) {
  std::mt19937 random(6);
  std::uniform_real_distribution<double> place(0, 5);
  for (int lake = 0; lake < 20; ++lake) {
    const double level = 100.01 + 7.77 * lake;
    const auto mesh = support::MakeMesh(support::Terrain(5, 5, 1, [&](double, double) { return level; }));
    Polyline line(20);  // crosses itself
    for (VRKMathPoint2D& p : line) p = {place(random), place(random)};
    ASSERT_EQ(Inserter(*mesh, VRKGetDefaultTolerance()).Insert(line), S_OK);
    EXPECT_EQ(mesh->GetBoundingBox().GetLowLimit().z, level);
    EXPECT_EQ(mesh->GetBoundingBox().GetHighLimit().z, level);
  }
}

// Neighbours of very different size accept a point at their common edge both.
TEST(PolylineInserter, MovesPointsHardlyBesideLargeTriangles) {
  support::Shape shape = support::Patch(1, 1, 100, 100);
  const int corner = static_cast<int>(shape.points.size()) + 1;
  shape.points.push_back({0.5, -10000, 0});
  shape.triangles.insert(shape.triangles.begin(), {1, corner, 101});  // the lowest number
  for (int i = 1; i <= 100; ++i)
    if (i > 1) shape.triangles.push_back({i, corner, i + 1});
  shape.triangles[0] = {1, corner, 2};
  for (const Polyline& line :
       {Polyline{{0.0043, 0.0021}, {0.9012, 0.0007}}, Polyline{{0.5021, -3000}, {0.5021, 0.0507}}}) {
    const auto mesh = support::MakeMesh(shape);
    Inserter inserter(*mesh, VRKGetDefaultTolerance());
    ASSERT_EQ(inserter.Insert(line), S_OK);
    ASSERT_EQ(inserter.GetVerticesOnPolyline().size(), 1u);
    const std::vector<int>& path = inserter.GetVerticesOnPolyline()[0];
    for (const auto& [vertex, expected] :
         {std::pair{path.front(), line.front()}, {path.back(), line.back()}}) {
      const VRKMathPoint p = mesh->GetVertexPosition(vertex);
      EXPECT_LT(std::hypot(p.x - expected.x, p.y - expected.y), 1e-6);
    }
  }
}

// As digitised lines have them: the same place again, but for rounding.
TEST(PolylineInserter, JoinsPointsThatRoundingSeparates) {
  const auto mesh = support::MakeMesh(support::Moved(support::RandomTerrain(4, 10, 3, 5), {4e5, 5e6, 0}));
  Polyline line;
  for (int i = 0; i < 50; ++i) {
    const double x = 4e5 + 3 + i / 10 * 2, y = 5e6 + 12;
    line.push_back({x, std::nextafter(y, i % 2 ? 0 : 1e9)});
  }
  Inserter inserter(*mesh, VRKGetDefaultTolerance());
  ASSERT_EQ(inserter.Insert(line), S_OK);
  EXPECT_EQ(VRKPolyMeshChecker::Run(*mesh).nbBadTriangles, 0);
}

// Its walls lean over by roundings, so that a line that leaves it there comes back where it has been.
TEST(PolylineInserter, EndsWhereTheBorderRunsToAndFro) {
  constexpr double kLean = 1e-12;
  support::Shape shape;
  for (const double y : {0.0, -kLean, 1 - kLean})
    for (const double x : {0.0, 1.0, 1 - kLean}) shape.points.push_back({x, y, 0});
  shape.triangles = {{2, 3, 6}, {2, 6, 5}, {4, 8, 7}, {5, 6, 9}};
  const auto mesh = support::MakeMesh(shape);
  EXPECT_EQ(Inserter(*mesh, VRKGetDefaultTolerance()).Insert({{1, 0}, {0, 2}}), S_OK);
}

// They would lead the line astray. Those elsewhere are none of its business.
TEST(PolylineInserter, TakesStrayTrianglesAwayWhereTheLineRuns) {
  support::Shape hills = support::HillyTerrain(10, 10, 20, 3);
  hills.triangles.push_back({61, 62, 72});  // over the two of a cell, on its other diagonal
  const auto mesh = support::MakeMesh(hills);
  const int stray = mesh->GetMaxTriangleIndex();
  Inserter inserter(*mesh, VRKGetDefaultTolerance());
  ASSERT_EQ(inserter.Insert({{11, 13}, {83, 17}}), S_OK);
  EXPECT_TRUE(mesh->IsValidTriangle(stray));
  ASSERT_EQ(inserter.Insert({{11, 13}, {83, 88}}), S_OK);
  EXPECT_FALSE(mesh->IsValidTriangle(stray));
  EXPECT_EQ(VRKPolyMeshChecker::Run(*mesh).nbNonManifoldBars, 0);
  EXPECT_NEAR(support::PlanArea(*mesh), 100 * 100, 1e-6);
}

TEST(PolylineInserter, PassesDoubledPointsBesideTrianglesListedTwice) {
  support::Shape slope = support::Terrain(3, 3, 1, [](double x, double y) { return 0.1 * x + 0.03 * y * y; });
  slope.points[5] = slope.points[6];
  slope.triangles.push_back({6, 7, 11});
  slope.triangles.push_back({6, 7, 11});
  const auto mesh = support::MakeMesh(slope);
  EXPECT_EQ(Inserter(*mesh, VRKGetDefaultTolerance()).Insert({{1.5, 0.5}, {0, 2.5}}), S_OK);
}

TEST(PolylineInserter, LeavesTheTerrainAloneWhenItFails) {
  const auto mesh = support::MakeMesh(support::RandomTerrain(10, 1, 3, 7));
  const std::uint64_t stamp = mesh->GetStamp();
  const auto inserter = VRKPolyPolylineMeshInserterOperator::CreateInstance(*mesh, VRKGetDefaultTolerance());
  std::vector<int> vertices{7};
  const double nan = std::nan("");
  for (const Polyline& line : {Polyline{{-5, -5}, {-6, 2}}, Polyline{{1, 1}, {nan, 1}, {2, 2}}})
    EXPECT_LT(inserter->Run(line, vertices), 0);
  EXPECT_EQ(inserter->Run({}, vertices), S_OK);
  EXPECT_EQ(mesh->GetStamp(), stamp);
  EXPECT_EQ(vertices, std::vector<int>{7});

  // Across a notch: on both sides of it.
  for (const int t : support::NumberFrom1(200)) {
    const auto [a, b, c] = mesh->GetTrianglePositions(t);
    if (std::abs((a.x + b.x + c.x) / 3 - 5) < 1 && a.y < 5) mesh->RemoveTriangle(t);
  }
  ASSERT_EQ(inserter->Run({{1, 1.3}, {9, 1.3}}, vertices), S_OK);
  EXPECT_EQ(static_cast<int>(vertices.size()), mesh->GetNbVertices() + 1);
  std::vector<double> places;
  for (const int v : vertices)
    if (std::abs(mesh->GetVertexPosition(v).y - 1.3) < 1e-9) places.push_back(mesh->GetVertexPosition(v).x);
  EXPECT_EQ(std::count_if(places.begin(), places.end(), [](double x) { return x > 4 && x < 6; }), 0);
  EXPECT_GT(std::count_if(places.begin(), places.end(), [](double x) { return x < 4; }), 2);
  EXPECT_GT(std::count_if(places.begin(), places.end(), [](double x) { return x > 6; }), 2);
  for (const support::Shape& shape : {support::Shape{}, support::Patch(0, 0, 1, 1)}) {
    const auto empty = support::MakeMesh(shape);
    EXPECT_LT(VRKPolyPolylineMeshInserterOperator::CreateInstance(*empty, VRKGetDefaultTolerance())
                  ->Run({{0, 0}, {1, 1}}, vertices),
              0);
  }
}

}  // namespace
