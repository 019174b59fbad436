/*
 * Checks, on meshes small enough to count by hand, how paths cut triangles and how barriers divide
 * a mesh into basins. The subdivision tests keep one order of calls: points on edges, MakePolygon,
 * edges and segments between those points, then Triangulate, which changes the mesh in place.
 * After that the new vertices and the forbidden edges can be read. Those edges are pairs of vertex
 * numbers, the form in which the basin tests pass barriers to a flood from given bottoms.
 */
#include <gtest/gtest.h>

#include <filesystem>
#include <fstream>

#include "support/obj_reader.h"
#include "support/terrains.h"
#include "system/environment.h"
#include "watershed/basins.h"
#include "watershed/subdivision.h"

namespace {

class Subdivision : public ::testing::Test {
 protected:
  // Two triangles, 1 2 3 and 3 2 4, of a square with side 10.
  VRKPolyPtr<VRKIPolyMesh> mesh =
      VRKIPolyMesh::New(std::vector<VRKMathPoint>{{0, 0, 0}, {10, 0, 1}, {0, 10, 2}, {10, 10, 3}},
                        std::vector<std::array<int, 3>>{{1, 2, 3}, {3, 2, 4}});
  OperatorRun run{"Test"};
  // Members are built in order of declaration, so mesh and run must stay above subdivision, whose
  // constructor takes both.
  VRKPolyConvexComplexSubdivision subdivision{*mesh, run};
  PathPoint AtVertex(int v) const { return {mesh->GetVertexPosition(v), PointPos::AtVertex(v)}; }

  void Insert(const std::vector<PathPoint>& path) {
    for (const PathPoint& point : path) ASSERT_EQ(subdivision.AddPointOnEdge(point), S_OK);
  }
};

// Both triangles share the side from 2 to 3. The path left, near, right crosses it, and far, given
// from triangle 1 alone, cuts it again between vertex 2 and near.
TEST_F(Subdivision, CutsBothTrianglesOfAnEdgeAtTheSameVertices) {
  const PathPoint left = MakePointOnEdge(*mesh, 1, 2, 0.25), far = MakePointOnEdge(*mesh, 1, 1, 0.8),
                  near = MakePointOnEdge(*mesh, 1, 1, 0.2),
                  across{near.m_Point, GetTwinPosition(*mesh, near.m_Pos)},
                  right = MakePointOnEdge(*mesh, 2, 1, 0.5);
  Insert({left, near, across, right, far});
  ASSERT_EQ(subdivision.MakePolygon(), S_OK);
  ASSERT_EQ(subdivision.AddEdgeInTriangle(1, left, near), S_OK);
  ASSERT_EQ(subdivision.AddEdgeInTriangle(2, across, right), S_OK);
  // Runs with the direction 2 to 3 and passes far, so it gives two barriers: 2 to far and far to
  // near.
  ASSERT_EQ(subdivision.AddSegmentOnEdge(AtVertex(2), near, {2, 3}), S_OK);
  ASSERT_EQ(subdivision.AddSegmentOnEdge(AtVertex(3), near, {2, 3}), S_OK);  // against the edge: no barrier
  std::map<int, std::vector<int>> subTriangles;
  ASSERT_EQ(subdivision.Triangulate(subTriangles), S_OK);

  EXPECT_EQ(mesh->GetNbVertices(), 8);  // four points, one of them met twice
  EXPECT_EQ(subTriangles.size(), 2u);
  // Signed areas seen from above must add up to the square of 10 by 10; an inverted part would
  // count as negative.
  double area = 0;
  for (const auto& [old, parts] : subTriangles)
    for (const int t : parts) {
      const auto p = mesh->GetTrianglePositions(t);
      area += Cross(p[1] - p[0], p[2] - p[0]).z / 2;
      for (int k = 0; k < 3; ++k) {
        const auto corners = mesh->GetTriangle(t);
        EXPECT_TRUE(mesh->CheckBar(corners[k], corners[(k + 1) % 3]));
      }
    }
  EXPECT_NEAR(area, 100, 1e-9);

  int v[5];
  for (const auto& [place, point] : {std::pair{0, left}, {1, near}, {2, across}, {3, right}, {4, far}})
    ASSERT_EQ(subdivision.GetVertexInd(point, v[place]), S_OK);
  EXPECT_EQ(v[1], v[2]);
  // Each pair has its smaller vertex first and the list is sorted, because the comparison goes
  // element by element.
  std::vector<std::pair<int, int>> edges, expected{std::minmax(v[0], v[1]), std::minmax(v[1], v[3]),
                                                   std::minmax(v[4], v[1]), std::minmax(2, v[4])};
  std::sort(expected.begin(), expected.end());
  ASSERT_EQ(subdivision.GetForbiddenEdges(edges), S_OK);
  EXPECT_EQ(edges, expected);
}

TEST_F(Subdivision, RefusesWhatIsNotOnItsPaths) {
  EXPECT_EQ(subdivision.AddPointOnEdge({{1, 1, 0}, PointPos::Inside(1)}), E_FAIL);
  // The point a is on side 1-2, which triangle 2 lacks; b is on side 2-3 but is never added, so
  // the calls that use it fail.
  const PathPoint a = MakePointOnEdge(*mesh, 1, 0, 0.5), b = MakePointOnEdge(*mesh, 1, 1, 0.5);
  Insert({a});
  ASSERT_EQ(subdivision.MakePolygon(), S_OK);
  EXPECT_EQ(subdivision.AddEdgeInTriangle(2, a, a), E_FAIL);
  EXPECT_EQ(subdivision.AddEdgeInTriangle(1, a, b), E_FAIL);
  EXPECT_EQ(subdivision.AddSegmentOnEdge(b, AtVertex(2), {2, 3}), E_FAIL);
  int vertex = 0;
  EXPECT_EQ(subdivision.GetVertexInd(b, vertex), E_FAIL);
}

// Two paths that cross cannot both be edges: the triangle stays, and a script shows it.
TEST_F(Subdivision, DrawsWhatItCannotCut) {
  // With a at (5, 0) and b at (5, 5), the lines from vertex 1 to b and from a to vertex 3 cross at
  // (3.33, 3.33).
  const PathPoint a = MakePointOnEdge(*mesh, 1, 0, 0.5), b = MakePointOnEdge(*mesh, 1, 1, 0.5);
  Insert({a, b});
  ASSERT_EQ(subdivision.MakePolygon(), S_OK);
  ASSERT_EQ(subdivision.AddEdgeInTriangle(1, AtVertex(1), b), S_OK);
  ASSERT_EQ(subdivision.AddEdgeInTriangle(1, a, AtVertex(3)), S_OK);
  const std::string path = VRKTempFile("dump_polygon_1.py");
  std::map<int, std::vector<int>> subTriangles;
  // With this variable set, the failed cut becomes an error of Triangulate; without it the same
  // call succeeds and leaves triangle 1 whole. EXPECT_LT goes on after a failure, so the variable
  // is still unset for later tests.
  setenv("WATERSHED_STOP", "1", 1);
  EXPECT_LT(subdivision.Triangulate(subTriangles), 0);
  unsetenv("WATERSHED_STOP");
  EXPECT_TRUE(subTriangles.empty());
  ASSERT_EQ(subdivision.Triangulate(subTriangles), S_OK);
  EXPECT_TRUE(mesh->IsValidTriangle(1));
  std::ifstream file(path);
  const std::string script{std::istreambuf_iterator<char>(file), {}};
  EXPECT_NE(script.find("lines = [[(0.000000 , 0.000000 ) , (10.000000 , 0.000000 )] , [("),
            std::string::npos);
  EXPECT_NE(script.find("(0, 1, 0, 1),(0, 1, 0, 1)])"), std::string::npos) << script;
}

// Far from the origin rounding exchanges the ends of parallel lines that almost touch.
TEST(SubdivisionFarAway, GivesParallelLinesTheirEndsInOrder) {
  const auto mesh = VRKIPolyMesh::New(
      std::vector<VRKMathPoint>{{612345, 4812345, 0}, {612445, 4812345, 50}, {612345, 4812445, 0}},
      std::vector<std::array<int, 3>>{{1, 2, 3}});
  const OperatorRun run("Test");
  VRKPolyConvexComplexSubdivision subdivision(*mesh, run);
  // Over 100 units a hair is 1e-9, about the step between neighbouring doubles near 4812345
  // (2^-30, or 9.3e-10), so rounding can change the order of such points.
  constexpr double kHair = 1e-11;  // of a side
  std::vector<std::pair<PathPoint, PathPoint>> lines;
  for (const auto& [start, end] : {std::pair{0.5, 0.5}, {0.5 + kHair, 0.5 + kHair}, {0.3, 0.7}})
    lines.emplace_back(MakePointOnEdge(*mesh, 1, 2, start), MakePointOnEdge(*mesh, 1, 1, end));
  for (const auto& [start, end] : lines)
    for (const PathPoint& point : {start, end}) ASSERT_EQ(subdivision.AddPointOnEdge(point), S_OK);
  ASSERT_EQ(subdivision.MakePolygon(), S_OK);
  for (const auto& [start, end] : lines) ASSERT_EQ(subdivision.AddEdgeInTriangle(1, start, end), S_OK);
  std::map<int, std::vector<int>> subTriangles;
  ASSERT_EQ(subdivision.Triangulate(subTriangles), S_OK);
  // Three corners and six path ends make nine, and n corners give n - 2 triangles. Had the close
  // ends merged, there would be five.
  EXPECT_EQ(subTriangles[1].size(), 7u);  // a polygon with nine corners

  std::vector<std::pair<int, int>> edges;
  ASSERT_EQ(subdivision.GetForbiddenEdges(edges), S_OK);
  EXPECT_EQ(edges.size(), 3u);
  for (const auto& [a, b] : edges) EXPECT_TRUE(mesh->IsEdge(a, b));
  for (const auto& [start, end] : lines) {
    int from = 0, to = 0;
    ASSERT_EQ(subdivision.GetVertexInd(start, from), S_OK);
    ASSERT_EQ(subdivision.GetVertexInd(end, to), S_OK);
    // The result is 0 when the line kept its own end, and otherwise the vertex where it ends
    // instead.
    const int exchanged = subdivision.GetExchangedEnd(1, start);
    EXPECT_TRUE(mesh->IsEdge(from, exchanged == 0 ? to : exchanged));
  }
}

TEST(BasinExtraction, FloodsUpToTheBarriers) {
  // A level grid, a closed barrier round its middle square and an open one from border to border.
  const auto mesh =
      support::MakeMesh(support::Terrain(6, 6, 1, [](double x, double y) { return 0.1 * x + y * y; }));
  // Rows have seven vertices, numbered from 1: at(2, 2) is 17 and at(0, 5) is 36.
  const auto at = [](int x, int y) { return 1 + x + 7 * y; };
  std::vector<std::pair<int, int>> barrier;
  for (int i = 2; i < 4; ++i)
    for (const auto& edge : {std::pair{at(i, 2), at(i + 1, 2)},
                             {at(i, 4), at(i + 1, 4)},
                             {at(2, i), at(2, i + 1)},
                             {at(4, i), at(4, i + 1)}})
      barrier.push_back(edge);
  for (int i = 0; i < 6; ++i) barrier.emplace_back(at(i, 5), at(i + 1, 5));
  const OperatorRun run("Test");
  VRKPolyWatershedSegmentationData_t data;
  int nbRemaining = -1;
  setenv("WATERSHED_REMAINING_TRIANGLES_PATH", "1", 1);
  ASSERT_EQ(VRKPolyWatershedBoundaryOpe(*mesh, barrier, run).Run({at(0, 0)}, data, nbRemaining), S_OK);
  unsetenv("WATERSHED_REMAINING_TRIANGLES_PATH");
  // The ring holds 2 x 2 cells and the strip beyond row 5 holds 6, with two triangles in each
  // cell.
  EXPECT_EQ(nbRemaining, 8 + 12);
  const std::string dump = std::filesystem::temp_directory_path() / "remaining.obj";
  EXPECT_EQ(support::ReadObj(dump).triangles.size(), 20u);
  std::filesystem::remove(dump);
  ASSERT_EQ(data.m_Cells.size(), 3u);
  EXPECT_EQ(data.m_Cells.at(at(2, 2)).m_Triangles.size(), 8u);  // by its lowest vertex
  EXPECT_EQ(data.m_Cells.at(at(0, 5)).m_Triangles.size(), 12u);
  ASSERT_EQ(data.m_Frontiers.size(), 2u);
  const auto& closed = data.m_Frontiers[data.m_Cells.at(at(2, 2)).m_Frontiers.at(0)];
  EXPECT_EQ(closed.m_Start, -1);
  EXPECT_EQ(closed.m_ChainEdges.size(), 8u);
  const auto& open = data.m_Frontiers[data.m_Cells.at(at(0, 5)).m_Frontiers.at(0)];
  EXPECT_EQ(std::minmax(open.m_Start, open.m_End), std::minmax(at(0, 5), at(6, 5)));
  // Along row 5 the height is 25 + 0.1 x, so the lowest vertex of this frontier is its end at x =
  // 0.
  EXPECT_EQ(open.m_Saddle, at(0, 5));
}

// Side 2-3 belongs to all three triangles. The flood from vertex 1 takes triangle 1 and stops
// there; in both other triangles vertex 2, at height 1, is the lowest. Entry 0 of m_TriangleBasins
// stands for no triangle, as their numbers start at 1.
TEST(BasinExtraction, GoesRoundAnEdgeWithThreeTriangles) {
  const auto mesh =
      VRKIPolyMesh::New(std::vector<VRKMathPoint>{{0, 0, 0}, {10, 0, 1}, {0, 10, 2}, {10, 10, 3}, {5, 5, 20}},
                        std::vector<std::array<int, 3>>{{1, 2, 3}, {3, 2, 4}, {2, 3, 5}});
  const OperatorRun run("Test");
  VRKPolyWatershedSegmentationData_t data;
  int nbRemaining = 0;
  EXPECT_EQ(VRKPolyWatershedBoundaryOpe(*mesh, {}, run).Run({1}, data, nbRemaining), S_OK);
  EXPECT_EQ(nbRemaining, 2);
  EXPECT_EQ(data.m_TriangleBasins, (std::vector{0, 1, 2, 2}));  // by the lowest vertex of each part
}

// A closed-off region whose lowest vertex is the bottom of a basin joins that basin.
TEST(BasinExtraction, JoinsARegionToTheBasinOfItsLowestVertex) {
  const auto mesh =
      support::MakeMesh(support::Terrain(4, 4, 1, [](double x, double y) { return x + 0.1 * y; }));
  // From the corner (0, 0) along the diagonal: both sides have it as their lowest vertex.
  std::vector<std::pair<int, int>> barrier;
  // Rows have five vertices, so the diagonal runs 1, 7, 13, 19, 25 and leaves 16 triangles on each
  // side.
  for (int i = 0; i < 4; ++i) barrier.emplace_back(1 + 6 * i, 7 + 6 * i);
  const OperatorRun run("Test");
  VRKPolyWatershedSegmentationData_t data;
  int nbRemaining = -1;
  ASSERT_EQ(VRKPolyWatershedBoundaryOpe(*mesh, barrier, run).Run({2}, data, nbRemaining), S_OK);
  EXPECT_EQ(nbRemaining, 16);
  ASSERT_EQ(data.m_Cells.size(), 2u);
  data = {};
  ASSERT_EQ(VRKPolyWatershedBoundaryOpe(*mesh, barrier, run).Run({25}, data, nbRemaining), S_OK);
  EXPECT_EQ(data.m_Cells.size(), 1u);  // the top corner touches both sides

  const std::pair<int, int> ring[] = {{7, 8}, {8, 13}, {7, 12}, {12, 13}};  // round one cell, beside vertex 1
  data = {};
  // Vertex 7, at height 1.1, is the lowest of the two enclosed triangles and is not a given
  // bottom, so they form a cell of their own.
  ASSERT_EQ(VRKPolyWatershedBoundaryOpe(*mesh, {ring, ring + 4}, run).Run({1}, data, nbRemaining), S_OK);
  EXPECT_EQ(nbRemaining, 2);
  EXPECT_EQ(data.m_Cells.size(), 2u);
}

}  // namespace
