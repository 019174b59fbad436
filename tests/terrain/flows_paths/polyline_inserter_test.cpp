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

// Inserts a line into a copy and checks everything that must hold afterwards.
void ExpectInserted(const TerrainUnderTest& terrain, const Polyline& line, double lengthError) {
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
  const std::vector<int>& path = inserter.GetVerticesOnPolyline();
  double length = 0, expected = 0;
  for (std::size_t i = 1; i < path.size(); ++i) {
    ASSERT_TRUE(mesh->IsEdge(path[i - 1], path[i]));
    length += LengthInPlan(mesh->GetVertexPosition(path[i - 1]), mesh->GetVertexPosition(path[i]));
  }
  for (std::size_t i = 1; i < line.size(); ++i) expected += (line[i] - line[i - 1]).Norm();
  ASSERT_NEAR(length, expected, lengthError * std::max(1.0, expected));
}

TEST(PolylineInserter, InsertsRandomLinesWithoutATear) {
  std::mt19937 random(1);
  for (const VRKMathVector& move : {VRKMathVector{}, VRKMathVector{400000, 5000000, 100}}) {
    const TerrainUnderTest terrain(support::Moved(support::RandomTerrain(20, 1, 3, 5), move));
    std::uniform_real_distribution<double> place(0.01, 19.99);
    for (int i = 0; i < 300; ++i) {
      Polyline line(2 + i % 9);
      for (VRKMathPoint2D& p : line) p = {place(random) + move.x, place(random) + move.y};
      if (i % 4 == 0) line.push_back(line.front());                             // closed
      if (i % 4 == 1) line.insert(line.end(), line.rbegin() + 1, line.rend());  // and back on itself
      ASSERT_NO_FATAL_FAILURE(ExpectInserted(terrain, line, 1e-6)) << i;
    }
  }
}

// Ends and crossings on vertices, edges and the border: where an exact comparison would lose its way.
TEST(PolylineInserter, InsertsLinesBetweenGridPoints) {
  std::mt19937 random(2);
  for (const double angle : {0.0, 0.4}) {
    const TerrainUnderTest terrain(support::Turned(support::RandomTerrain(12, 1, 3, 6), {0, 0, 1}, angle));
    for (int i = 0; i < 600; ++i) {
      Polyline line(2 + i % 12);
      for (VRKMathPoint2D& p : line) {
        const double x = static_cast<double>(random() % 49u) / 4, y = static_cast<double>(random() % 49u) / 4;
        p = {std::cos(angle) * x - std::sin(angle) * y, std::sin(angle) * x + std::cos(angle) * y};
      }
      ASSERT_NO_FATAL_FAILURE(ExpectInserted(terrain, line, 1e-6)) << i;
    }
  }
}

TEST(PolylineInserter, LeavesTheTerrainAloneWhenItFails) {
  // A terrain with a notch, which the line would have to cross outside.
  auto mesh = support::MakeMesh(support::RandomTerrain(10, 1, 3, 7));
  for (const int t : support::NumberFrom1(200)) {
    const auto [a, b, c] = mesh->GetTrianglePositions(t);
    if (std::abs((a.x + b.x + c.x) / 3 - 5) < 1 && a.y < 5) mesh->RemoveTriangle(t);
  }
  const std::uint64_t stamp = mesh->GetStamp();
  const auto inserter = VRKPolyPolylineMeshInserterOperator::CreateInstance(*mesh, VRKGetDefaultTolerance());
  std::vector<int> vertices{7};
  const double nan = std::nan("");
  for (const Polyline& line : {Polyline{{1, 1}, {9, 1}}, Polyline{{-5, -5}, {-6, 2}}, Polyline{{nan, 1}}})
    EXPECT_LT(inserter->Run(line, vertices), 0);
  EXPECT_EQ(inserter->Run({}, vertices), S_OK);
  EXPECT_EQ(mesh->GetStamp(), stamp);
  EXPECT_EQ(vertices, std::vector<int>{7});

  // Points beside the terrain are dropped, also between others.
  EXPECT_EQ(inserter->Run({{-3, 2}, {1, 1}, {50, 50}, {2, 7.5}}, vertices), S_OK);
  EXPECT_EQ(static_cast<int>(vertices.size()), mesh->GetNbVertices() + 1);
  for (const support::Shape& shape : {support::Shape{}, support::Patch(0, 0, 1, 1)}) {
    const auto empty = support::MakeMesh(shape);
    EXPECT_LT(VRKPolyPolylineMeshInserterOperator::CreateInstance(*empty, VRKGetDefaultTolerance())
                  ->Run({{0, 0}, {1, 1}}, vertices),
              0);
  }
}

}  // namespace
