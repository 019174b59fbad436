#include <gtest/gtest.h>

#include <cmath>
#include <random>

#include "VRKPolyWatershedSegmentationOperator.h"
#include "mesh_tools/checks.h"
#include "support/terrains.h"
#include "watershed/segmentation.h"

namespace {

using support::MakeMesh;
using Data = VRKPolyWatershedSegmentationData_t;

double PlanArea(const VRKIPolyMesh& mesh) {
  double area = 0;
  for (const int t : mesh.GetTriangleIterator()) {
    const auto p = mesh.GetTrianglePositions(t);
    area += std::abs(Cross(p[1] - p[0], p[2] - p[0]).z) / 2;
  }
  return area;
}

int EulerNumber(const VRKIPolyMesh& mesh) {
  std::set<std::pair<int, int>> edges;
  std::set<int> vertices;
  for (const int t : mesh.GetTriangleIterator()) {
    const auto corners = mesh.GetTriangle(t);
    for (int k = 0; k < 3; ++k) edges.insert(std::minmax(corners[k], corners[(k + 1) % 3]));
    vertices.insert(corners.begin(), corners.end());
  }
  return static_cast<int>(vertices.size()) - static_cast<int>(edges.size()) + mesh.GetNbTriangles();
}

// What holds on every terrain, however rough.
void ExpectSound(const VRKIPolyMesh& terrain, const VRKIPolyMesh& mesh, const Data& data) {
  EXPECT_EQ(EulerNumber(mesh), EulerNumber(terrain));
  for (const int v : terrain.GetVertexIterator())
    ASSERT_EQ(mesh.GetVertexPosition(v), terrain.GetVertexPosition(v));
  double area = 0;
  std::size_t nbTriangles = 0;
  for (const auto& [id, cell] : data.m_Cells) {
    area += cell.m_Area2D;
    nbTriangles += cell.m_Triangles.size();
    for (const int t : cell.m_Triangles) ASSERT_EQ(data.m_TriangleBasins[t], id);
  }
  EXPECT_EQ(nbTriangles, static_cast<std::size_t>(mesh.GetNbTriangles()));
  EXPECT_NEAR(area, PlanArea(terrain), 1e-9 * area);
  for (const Data::Frontier_t& frontier : data.m_Frontiers)
    for (const auto& [a, b] : frontier.m_ChainEdges) {
      const auto [t, u] = mesh.GetEdgeTrianglePair(a, b);
      EXPECT_EQ(std::minmax(data.m_TriangleBasins[t], data.m_TriangleBasins[u]),
                std::minmax(frontier.m_Basins[0], frontier.m_Basins[1]));
    }
}

TEST(Segmentation, FindsNineEqualBasinsExactly) {
  const auto terrain = MakeMesh(support::Terrain(60, 60, 1, [](double x, double y) {
    const auto part = [](double c) {
      return std::min({std::abs(c - 10), std::abs(c - 30), std::abs(c - 50)});
    };
    return part(x) * part(x) + part(y) * part(y);
  }));
  VRKPolyWatershedSegmentationOperatorImpl watershed(*terrain, VRKGetDefaultTolerance());
  watershed.EnableKeepFlows();
  Data data;
  ASSERT_EQ(watershed.Run(data), S_OK);
  ExpectSound(*terrain, *watershed.GetMesh(), data);

  EXPECT_EQ(watershed.GetNbRemainingTriangles(), 0);
  EXPECT_EQ(watershed.GetSaddles().size(), 24u);
  ASSERT_EQ(watershed.GetFlows().size(), 24u);
  for (const auto& flow : watershed.GetFlows()) {
    const VRKMathVector d = flow.back().m_End.m_Point - flow.front().m_Start.m_Point;
    EXPECT_NEAR(std::hypot(d.x, d.y), 10, 1e-9);
  }
  ASSERT_EQ(data.m_Cells.size(), 9u);
  for (const auto& [id, cell] : data.m_Cells) {
    EXPECT_NEAR(cell.m_Area2D, 400, 1e-9);
    EXPECT_NEAR(cell.m_Depth, 100, 1e-9);
    if (terrain->GetVertexPosition(id) == VRKMathPoint{30, 30, 0}) {
      EXPECT_NEAR(cell.m_FrontierLength2D, 80, 1e-9);
    }
  }
  ASSERT_EQ(data.m_Frontiers.size(), 12u);
  for (const Data::Frontier_t& frontier : data.m_Frontiers) EXPECT_EQ(frontier.m_ChainEdges.size(), 20u);
}

TEST(Segmentation, KeepsItsPromisesOnAnyTerrain) {
  int i = 0;
  for (const auto& shape :
       {support::RandomTerrain(40, 10, 8, 1), support::HillyTerrain(80, 10, 60, 2),
        support::PlateauTerrain(60, 10, 40, 2, 3), support::PlateauTerrain(40, 10, 8, 1, 4),
        support::Moved(support::HillyTerrain(60, 10, 60, 5), {400000, 5000000, 300})}) {
    SCOPED_TRACE(i++);
    const auto terrain = MakeMesh(shape);
    VRKPolyWatershedSegmentationOperatorImpl watershed(*terrain, VRKGetDefaultTolerance());
    Data data;
    ASSERT_EQ(watershed.Run(data), S_OK);
    ExpectSound(*terrain, *watershed.GetMesh(), data);
  }
}

}  // namespace
