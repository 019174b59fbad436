/*
 * Cuts terrains along their watershed lines and checks the mesh and the record that come out. Run
 * tilts level ground, traces the lines, cuts the triangles that they cross and puts the heights
 * back, so a terrain can be run once only. ExpectSound and ExpectSoundLines hold what must be true
 * on rough ground too, while shapes with known answers, such as bowls and Voronoi cells, test the
 * figures. Other tests break the run off, bend the input or compare threads; a run that fails or
 * is interrupted must leave the record empty.
 */
#include <gtest/gtest.h>

#include <tbb/global_control.h>

#include <cmath>
#include <filesystem>
#include <mutex>
#include <optional>
#include <random>
#include <sstream>

#include "VRKPolyBasinMergerOperator.h"
#include "VRKPolyFlatAreaTilter.h"
#include "mesh/facet_geometry.h"
#include "mesh_tools/checks.h"
#include "support/measures.h"
#include "support/obj_reader.h"
#include "system/output.h"
#include "terrain/interrupter.h"
#include "terrain/segmented_terrain.h"
#include "watershed/segmentation.h"

namespace {

using support::EulerNumber;
using support::MakeMesh;
using support::PlanArea;
using Data = VRKPolyWatershedSegmentationData_t;

// What holds on every terrain, however rough.
void ExpectSound(const VRKIPolyMesh& terrain, const VRKIPolyMesh& mesh, const Data& data) {
  // An equal Euler number shows that the cuts have neither torn the surface nor closed a hole in
  // it.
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
  // Together with the check of each triangle's basin, the equal count shows that the cells share
  // out the mesh without leaving a triangle over.
  EXPECT_EQ(nbTriangles, static_cast<std::size_t>(mesh.GetNbTriangles()));
  EXPECT_NEAR(area, PlanArea(terrain), 1e-9 * area);
  for (const Data::Frontier_t& frontier : data.m_Frontiers)
    for (const auto& [a, b] : frontier.m_ChainEdges) {
      const auto [t, u] = mesh.GetEdgeTrianglePair(a, b);
      // Which triangle lies on which side is left open, so both pairs are put in order before they
      // are compared.
      EXPECT_EQ(std::minmax(data.m_TriangleBasins[t], data.m_TriangleBasins[u]),
                std::minmax(frontier.m_Basins[0], frontier.m_Basins[1]));
    }
  // What is gone has left parts that cover it.
  const auto getPlanArea = [](const VRKIPolyMesh& m, int t) {
    const auto p = m.GetTrianglePositions(t);
    return Cross(p[1] - p[0], p[2] - p[0]).z / 2;
  };
  for (const int t : terrain.GetTriangleIterator()) {
    // A number that is no longer valid in the mesh belongs to a triangle that was cut, and those
    // alone have an entry. This holds only as long as new parts never take over an old number.
    ASSERT_EQ(data.m_SubTriangles.contains(t), !mesh.IsValidTriangle(t));
    if (mesh.IsValidTriangle(t)) continue;
    double parts = 0;
    for (const int part : data.m_SubTriangles.at(t)) parts += getPlanArea(mesh, part);
    EXPECT_NEAR(parts, getPlanArea(terrain, t), 1e-6);
  }
}

// The vertices of a watershed line follow one another along edges. One that was made on an edge lies between
// the ends of that edge, on the tilted terrain and on the restored one.
void ExpectSoundLines(const VRKPolyWatershedSegmentationOperatorImpl& watershed, const Data& data) {
  const VRKIPolyMesh& mesh = *watershed.GetMesh();
  int nbInserted = 0;
  for (const auto& line : watershed.GetWatershedLines()) {
    const std::vector<int>& vertices = line.m_PathVertices;
    for (std::size_t i = 1; i < vertices.size(); ++i) ASSERT_TRUE(mesh.IsEdge(vertices[i - 1], vertices[i]));
    // The search goes on from the last vertex found and never back, so the points of the path must
    // turn up among the vertices in the same order.
    auto vertex = vertices.begin();
    for (const PathElem& element : line.m_Path) {
      const auto& [point, position] = element.m_Start;
      vertex = std::find_if(vertex, vertices.end(), [&, p = point](int v) {
        const VRKMathPoint q = mesh.GetVertexPosition(v);
        // Heights are left out, as the path may have been traced on the tilted terrain while the
        // mesh has its own heights back.
        return q.x == p.x && q.y == p.y;
      });
      ASSERT_NE(vertex, vertices.end());
      if (position.m_Kind != PointPos::OnEdge) continue;
      ++nbInserted;
      for (const auto* heights : {&data.m_TiltedHeights, &data.m_TerrainHeights}) {
        const auto [low, high] = std::minmax(
            {Data::GetHeight(*heights, position.m_VertexI), Data::GetHeight(*heights, position.m_VertexJ)});
        const double height = Data::GetHeight(*heights, *vertex);
        // The height on an edge is interpolated and may miss the range by the last digits. The
        // allowance grows with the height: at 300 it is 3e-10, and below 1 it stays at 1e-12.
        const double rounding = 1e-12 * std::max(1.0, std::abs(high));
        ASSERT_GE(height, low - rounding);
        ASSERT_LE(height, high + rounding);
      }
    }
  }
  // On a terrain where no line crosses an edge, the checks above would never have run.
  EXPECT_GT(nbInserted, 0);

  // Where a frontier is lowest between its ends, water has been traced down from there.
  const auto& saddles = watershed.GetSaddles();
  // A saddle at an end of the frontier is left out, since the lowest point there may be a junction
  // or the border and need not be a place where tracing began.
  for (const Data::Frontier_t& frontier : data.m_Frontiers)
    if (frontier.m_Saddle != frontier.m_Start && frontier.m_Saddle != frontier.m_End) {
      EXPECT_TRUE(std::any_of(saddles.begin(), saddles.end(),
                              [&](const auto& saddle) { return saddle.m_Vertex == frontier.m_Saddle; }));
    }
}

TEST(Segmentation, FindsNineEqualBasinsExactly) {
  const auto terrain = MakeMesh(NineBowls(60));
  VRKPolyWatershedSegmentationOperatorImpl watershed(*terrain, VRKGetDefaultTolerance());
  // Must be set before the run; otherwise the flows are not kept and GetFlows stays empty.
  watershed.EnableKeepFlows();
  Data data;
  ASSERT_EQ(watershed.Run(data), S_OK);
  ExpectSound(*terrain, *watershed.GetMesh(), data);

  EXPECT_EQ(watershed.GetNbRemainingTriangles(), 0);
  EXPECT_EQ(watershed.GetSaddles().size(), 24u);
  ASSERT_EQ(watershed.GetFlows().size(), 24u);
  for (const auto& flow : watershed.GetFlows()) {
    const VRKMathVector d = flow.back().m_End.m_Point - flow.front().m_Start.m_Point;
    // Each flow runs from the middle of a side to the middle of its bowl, half of the side of 20.
    EXPECT_NEAR(std::hypot(d.x, d.y), 10, 1e-9);
  }
  ASSERT_EQ(data.m_Cells.size(), 9u);
  for (const auto& [id, cell] : data.m_Cells) {
    // The square of 60 by 60 is shared by nine bowls, 3600 / 9 = 400, each 20 by 20.
    EXPECT_NEAR(cell.m_Area2D, 400, 1e-9);
    EXPECT_NEAR(cell.m_Depth, 100, 1e-9);
    // The bowl in the middle is the only one with neighbours on all four sides, which makes 4 * 20
    // = 80.
    if (terrain->GetVertexPosition(id) == VRKMathPoint{30, 30, 0}) {
      EXPECT_NEAR(cell.m_FrontierLength2D, 80, 1e-9);
    }
  }
  // Three rows and three columns have two shared sides each, 3 * 2 + 3 * 2 = 12.
  ASSERT_EQ(data.m_Frontiers.size(), 12u);
  for (const Data::Frontier_t& frontier : data.m_Frontiers) EXPECT_EQ(frontier.m_ChainEdges.size(), 20u);
}

TEST(Segmentation, KeepsItsPromisesOnAnyTerrain) {
  int i = 0;
  for (const auto& shape :
       {support::RandomTerrain(40, 10, 8, 1), support::HillyTerrain(80, 10, 60, 2),
        support::PlateauTerrain(60, 10, 40, 2, 3), support::PlateauTerrain(40, 10, 8, 1, 4),
        support::PlateauTerrain(40, 10, 40, 1, 3),
        support::Moved(support::HillyTerrain(60, 10, 60, 5), {400000, 5000000, 300})}) {
    // Names the terrain by its place in the list when a check in one of the helpers fails. The
    // last one lies far from the origin, where neighbouring doubles near 5000000 are about 1e-9
    // apart.
    SCOPED_TRACE(i++);
    const auto terrain = MakeMesh(shape);
    VRKPolyWatershedSegmentationOperatorImpl watershed(*terrain, VRKGetDefaultTolerance());
    Data data;
    ASSERT_EQ(watershed.Run(data), S_OK);
    ExpectSound(*terrain, *watershed.GetMesh(), data);
    ExpectSoundLines(watershed, data);
  }
}

// Water on a paraboloid round each of several points divides where their Voronoi cells meet.
TEST(Segmentation, FindsVoronoiCellsWithinTheGridSpacing) {
  constexpr double kSize = 100;
  static constexpr VRKTolerance kTolerance(1e-6);
  std::mt19937 random(3);
  std::uniform_real_distribution<double> place(8, kSize - 8);
  std::vector<VRKMathPoint2D> centres;
  // Candidates that come too close to an earlier centre are thrown away. The distance of more than
  // 12 keeps the cells wide against the grid, whose coarser spacing is 1.
  while (centres.size() < 20) {
    const VRKMathPoint2D candidate{place(random), place(random)};
    if (std::all_of(centres.begin(), centres.end(),
                    [&](const auto& c) { return std::hypot(c.x - candidate.x, c.y - candidate.y) > 12; }))
      centres.push_back(candidate);
  }
  const auto findNearest = [&](double x, double y) {
    double best = VRKMathInfinite;
    std::size_t nearest = 0;
    for (std::size_t i = 0; i < centres.size(); ++i) {
      const double d = (centres[i].x - x) * (centres[i].x - x) + (centres[i].y - y) * (centres[i].y - y);
      if (d < best) {
        best = d;
        nearest = i;
      }
    }
    // The second value is the squared distance, which serves as the height of the ground.
    return std::pair{nearest, best};
  };
  for (const int cells : {100, 200}) {
    // Halving the spacing halves the error allowed below, so the result must get better with a
    // finer grid and not merely stay within a fixed bound.
    const double spacing = kSize / cells;
    const auto [terrain, mesh, watershed, data] = SegmentedTerrain(
        support::Terrain(cells, cells, spacing, [&](double x, double y) { return findNearest(x, y).second; }),
        kTolerance);
    ASSERT_EQ(data.m_Cells.size(), centres.size());
    double misplaced = 0, length = 0;  // area of the triangles that lie nearer to another centre
    for (const auto& [id, cell] : data.m_Cells) {
      const VRKMathPoint bottom = mesh->GetVertexPosition(id);
      const std::size_t own = findNearest(bottom.x, bottom.y).first;
      length += cell.m_FrontierLength2D;
      // It spills half way to the nearest other centre, where the ground rises by that distance per unit.
      double nearest = VRKMathInfinite;
      for (std::size_t i = 0; i < centres.size(); ++i)
        if (i != own)
          nearest =
              std::min(nearest, std::hypot(centres[i].x - centres[own].x, centres[i].y - centres[own].y));
      // Between centres 20 apart the pass lies 10 from each, at a height of 10 * 10 = 100, which
      // is 20 * 20 / 4. With a spacing of 0.5 the depth may be off by 20 * 0.5 = 10.
      EXPECT_NEAR(cell.m_Depth, nearest * nearest / 4, nearest * spacing);
      for (const int t : cell.m_Triangles) {
        const auto p = mesh->GetTrianglePositions(t);
        const VRKMathPoint centre = VRKFacetCentroid(p);
        if (findNearest(centre.x, centre.y).first != own) misplaced += Cross(p[1] - p[0], p[2] - p[0]).z / 2;
      }
    }
    // A frontier adds its length to the basins on both sides, hence the half. What is left allows
    // a strip one grid spacing wide along the lines.
    EXPECT_LT(misplaced, length / 2 * spacing);
  }
}

TEST(SegmentationThreads, GiveTheSameRecord) {
  const auto terrain = MakeMesh(support::PlateauTerrain(60, 10, 30, 1, 9));
  std::array<Data, 2> records;
  for (int i = 0; i < 2; ++i) {
    std::optional<tbb::global_control> oneThread;
    if (i == 1) {
      // The second run is held to one thread. The control ends with this pass of the loop, but the
      // variable belongs to the process and would reach later tests if it were not unset below.
      oneThread.emplace(tbb::global_control::max_allowed_parallelism, 1);
      setenv("WATERSHED_DISABLE_MT", "1", 1);
    }
    const auto watershed =
        VRKPolyWatershedSegmentationOperator::CreateInstance(*terrain, VRKGetDefaultTolerance());
    ASSERT_EQ(watershed->Run(records[i]), S_OK);
  }
  unsetenv("WATERSHED_DISABLE_MT");
  const auto& [a, b] = records;
  EXPECT_EQ(a.m_TriangleBasins, b.m_TriangleBasins);
  EXPECT_EQ(a.m_SubTriangles, b.m_SubTriangles);
  ASSERT_EQ(a.m_Frontiers.size(), b.m_Frontiers.size());
  for (std::size_t i = 0; i < a.m_Frontiers.size(); ++i)
    EXPECT_EQ(a.m_Frontiers[i].m_ChainEdges, b.m_Frontiers[i].m_ChainEdges);
  // Equality is exact on purpose: a sum of doubles depends on the order of its terms, so the areas
  // agree only if that order does not depend on the threads.
  for (const auto& [id, cell] : a.m_Cells) EXPECT_EQ(cell.m_Area3D, b.m_Cells.at(id).m_Area3D);
  ASSERT_EQ(a.m_TiltedHeights.size(), b.m_TiltedHeights.size());
  // Vertices are numbered from 1, so entry 0 stands for none and is not compared.
  for (std::size_t v = 1; v < a.m_TiltedHeights.size(); ++v) {
    EXPECT_EQ(a.m_TiltedHeights[v], b.m_TiltedHeights[v]);
    EXPECT_EQ(a.m_TerrainHeights[v], b.m_TerrainHeights[v]);
  }
}

// A level lake in a bowl: its vertices get their own height back, and those on its edges lie on it.
TEST(Segmentation, RestoresLevelWater) {
  const auto terrain = MakeMesh(support::Terrain(40, 40, 10, [](double x, double y) {
    // Within 90 of (130, 200) the ground is level at 0; beyond, it rises by 1 per unit, or by half
    // that where x is over 200. Past x = 260 a cliff is added that sinks to the east: along y =
    // 200 the height is 25 + 230 = 255 at x = 270 and 90 + 100 = 190 at the border, so water parts
    // there.
    return std::max({0.0, std::hypot(x - 130, y - 200) - 90, 0.0}) * (x > 200 ? 0.5 : 1) +
           (x > 260 ? 500 - x : 0);
  }));
  VRKPolyWatershedSegmentationOperatorImpl watershed(*terrain, VRKGetDefaultTolerance());
  Data data;
  ASSERT_EQ(watershed.Run(data), S_OK);
  const auto mesh = watershed.GetMesh();
  ExpectSound(*terrain, *mesh, data);
  for (const int v : mesh->GetVertexIterator()) {
    EXPECT_EQ(mesh->GetVertexPosition(v).z, Data::GetHeight(data.m_TerrainHeights, v));
    // The tilt may shift a vertex only a little against the relief, or water would take ways that
    // the terrain does not offer.
    EXPECT_LT(std::abs(data.m_TiltedHeights[v] - data.m_TerrainHeights[v]), 20);
  }
  for (const auto& saddle : watershed.GetSaddles())
    for (const Slope& descent : saddle.m_Descents) {
      // Tracing again after the run still works, and although water finds its way by the tilt, the
      // points that it gives carry the heights of the terrain.
      const auto path = watershed.TraceDescent(saddle.m_Vertex, descent);
      ASSERT_TRUE(path);
      for (const PathElem& element : path->m_Elements)
        if (element.m_End.m_Pos.m_Kind == PointPos::OnVertex) {
          EXPECT_EQ(element.m_End.m_Point.z, terrain->GetVertexPosition(element.m_End.m_Pos.m_Index).z);
        }
    }
}

TEST(Segmentation, LeavesNothingHalfDoneWhenInterrupted) {
  const auto terrain = MakeMesh(support::PlateauTerrain(12, 10, 12, 2, 5));
  bool isOver = false;
  int moment = 0;
  // Breaks the run off at one moment after another until it gets through. Below 30 each moment is
  // tried; later the steps grow to about a thirtieth, such as 11 at 300, which keeps the number of
  // runs small.
  for (; !isOver; moment += 1 + moment / 30) {
    Interrupter observer(moment);
    VRKPolyWatershedSegmentationOperatorImpl watershed(*terrain, VRKGetDefaultTolerance());
    watershed.SetObserver(&observer);
    Data data;
    // An interruption is no failure, so callers must look at the record and not at the status to
    // learn whether there is a result.
    ASSERT_EQ(watershed.Run(data), S_OK) << moment;
    for (const int v : terrain->GetVertexIterator())
      ASSERT_EQ(watershed.GetMesh()->GetVertexPosition(v), terrain->GetVertexPosition(v)) << moment;
    isOver = !observer.HasInterrupted();
    if (isOver) {
      ExpectSound(*terrain, *watershed.GetMesh(), data);
    } else {
      EXPECT_TRUE(data.m_Cells.empty() && data.m_Frontiers.empty() && data.m_SubTriangles.empty()) << moment;
      EXPECT_TRUE(data.m_TriangleBasins.empty() && data.m_TerrainHeights.empty()) << moment;

      Interrupter thrower(moment, true);
      VRKPolyWatershedSegmentationOperatorImpl broken(*terrain, VRKGetDefaultTolerance());
      broken.SetObserver(&thrower);
      // An exception from the observer comes out of Run unchanged, and the record must still be
      // empty afterwards.
      EXPECT_THROW(broken.Run(data), std::runtime_error) << moment;
      EXPECT_TRUE(data.m_Cells.empty() && data.m_SubTriangles.empty()) << moment;
    }
  }
  // Shows that the run asks often enough for the moments to reach deep into it.
  EXPECT_GT(moment, 1000);
}

// Its operators serve others, perhaps after the observer has gone.
TEST(Segmentation, CallsNoObserverThatWasTakenAway) {
  struct Display final : VRKIPolyOperatorObserver {
    explicit Display(int question) : left(question) {}
    // Answers yes to a single question and no to the later ones, so the run has to remember that
    // it was stopped. A start of -1 has already passed zero and never says yes.
    bool IsInterrupted() override { return left-- == 0; }
    void SetErrorCode(int) override { ++nbCodes; }
    std::atomic<int> left, nbCodes{0};
  };
  const auto terrain = MakeMesh(support::HillyTerrain(20, 10, 30, 1));
  for (const int question : {-1, 3000}) {
    Display display(question);
    VRKPolyWatershedSegmentationOperatorImpl watershed(*terrain, VRKGetDefaultTolerance());
    watershed.SetObserver(&display);
    Data data;
    ASSERT_EQ(watershed.Run(data), S_OK);
    EXPECT_EQ(data.m_Cells.empty(), question > 0);
    // Taking the observer away must reach the operators inside as well. The index operator
    // outlives the run, and its refusal of vertex 0, which does not exist, would otherwise be
    // reported to the display.
    watershed.SetObserver(nullptr);
    ASSERT_TRUE(watershed.GetIndexOpe());
    int kind = 0;
    EXPECT_EQ(watershed.GetIndexOpe()->GetIndex(0, kind), E_FAIL);
    EXPECT_EQ(display.nbCodes, 0) << question;
  }
}

TEST(Segmentation, ReportsHowFarEachStepIs) {
  struct Display final : VRKIPolyOperatorObserver {
    void Progress(double fraction, const char* label) override {
      // Progress may come from several threads and out of order, so the largest fraction for each
      // label is kept under a lock.
      const std::lock_guard lock(mutex);
      double& largest = reached[label];
      largest = std::max(largest, fraction);
    }
    std::mutex mutex;
    std::map<std::string, double> reached;
  } display;
  const auto terrain = MakeMesh(support::HillyTerrain(60, 10, 100, 3));
  const auto watershed =
      VRKPolyWatershedSegmentationOperator::CreateInstance(*terrain, VRKGetDefaultTolerance());
  watershed->SetObserver(&display);
  Data data, merged;
  ASSERT_EQ(watershed->Run(data), S_OK);
  for (const char* step :
       {"TracingWatershed", "MergeFlows", "PointInsertion", "MakePolygons", "EdgeInsertion", "Triangulation",
        "EdgeSubdvision", "ComputeBasins", "ComputeAdjacency"}) {
    // A label that was never reported is created here with 0 and fails the next check. The steps
    // come close to 1 without reaching it, whereas the merger below ends on exactly 1.
    const double reached = display.reached["VRKPolyWatershedSegmentationOperatorImpl::" + std::string(step)];
    EXPECT_GT(reached, 0.95) << step;
    EXPECT_LT(reached, 1) << step;
  }
  const auto merger = VRKPolyBasinMergerOperator::CreateInstance(*watershed->GetMesh(), data);
  merger->SetObserver(&display);
  ASSERT_EQ(merger->MergeBasins(merged, 5), S_OK);
  EXPECT_EQ(display.reached["VRKPolyBasinMergerOperatorImpl::MergeBasins"], 1);
}

TEST(Segmentation, AnswersOddInput) {
  const auto run = [](const support::Shape& shape, Data& data) {
    const auto terrain = shape.points.empty() ? VRKIPolyMesh::New() : MakeMesh(shape);
    const auto watershed =
        VRKPolyWatershedSegmentationOperator::CreateInstance(*terrain, VRKGetDefaultTolerance());
    const HRESULT status = watershed->Run(data);
    Data second;
    // Even an empty terrain takes one run only, so whoever wants a second answer needs a new mesh
    // and a new operator.
    EXPECT_EQ(watershed->Run(second), E_FAIL);  // the terrain has been cut
    return status;
  };
  Data data;
  EXPECT_EQ(run({}, data), S_OK);
  EXPECT_TRUE(data.m_Cells.empty());

  // One triangle: its lowest corner is the bottom, on the border.
  EXPECT_EQ(run({{{0, 0, 5}, {10, 0, 3}, {0, 10, 9}}, {{1, 2, 3}}}, data), S_OK);
  ASSERT_EQ(data.m_Cells.size(), 1u);
  // A basin goes by the number of its lowest vertex, here the second, at height 3.
  EXPECT_EQ(data.m_Cells.begin()->first, 2);
  EXPECT_EQ(data.m_Cells.begin()->second.m_Kind, 6);
  EXPECT_EQ(data.m_Cells.begin()->second.m_Depth, 0);
  EXPECT_NEAR(data.m_Cells.begin()->second.m_Area2D, 50, 1e-12);

  // A closed surface has a bottom like any other.
  EXPECT_EQ(run(support::Icosphere(10, 2), data), S_OK);
  EXPECT_EQ(data.m_Cells.size(), 1u);
}

// Where water could run round in a circle: walls, overhangs, and cliffs as steep as rounding allows.
TEST(Segmentation, ComesToAnEndOnWallsAndOverhangs) {
  support::Shape wall = support::PlateauTerrain(12, 10, 20, 1, 3), cliffs = wall;
  // With x at 0 throughout, the whole terrain stands upright and no triangle has any area in plan.
  // The copy for the cliffs was taken before this and keeps its width.
  for (VRKMathPoint& p : wall.points) p.x = 0;
  for (VRKMathPoint& p : cliffs.points) p.z *= 1e6;
  for (const support::Shape& shape :
       {wall, cliffs, support::Icosphere(20, 2), support::Box(10, 10, 10, 2), support::Torus(20, 5, 12, 8)}) {
    const auto terrain = MakeMesh(shape);
    Data data;
    EXPECT_EQ(
        VRKPolyWatershedSegmentationOperator::CreateInstance(*terrain, VRKGetDefaultTolerance())->Run(data),
        S_OK);
    // Only an end and some result are asked for; how many basins such shapes have is left open.
    EXPECT_GE(data.m_Cells.size(), 1u);
  }
}

// A triangle that has shrunk to a point, and one without width, change nothing.
TEST(Segmentation, TakesTrianglesWithoutExtent) {
  support::Shape shape = support::PlateauTerrain(20, 10, 50, 1, 7);
  // The shape is captured by reference, so each call counts the basins of the shape as it is at
  // that moment, under both tolerances.
  const auto countBasins = [&] {
    const auto terrain = MakeMesh(shape);
    std::vector<std::size_t> counts;
    for (const VRKTolerance& tolerance :
         {VRKGetDefaultTolerance(), VRKPolyFlatAreaTilter::SuggestTolerance(*terrain)}) {
      Data data;
      EXPECT_EQ(VRKPolyWatershedSegmentationOperator::CreateInstance(*terrain, tolerance)->Run(data), S_OK);
      counts.push_back(data.m_Cells.size());
    }
    return counts;
  };
  const std::vector<std::size_t> expected = countBasins();
  const VRKMathPoint p = shape.points[200];
  shape.points.insert(shape.points.end(), {p, p, p, p, p, p + VRKMathVector{3, 0, 0}});
  // The six new points carry the numbers n - 5 to n. The first triangle takes three that coincide;
  // the second takes two that coincide and one 3 units away, and so has length but no width.
  // Neither shares a vertex number with the ground.
  const int n = static_cast<int>(shape.points.size());
  shape.triangles.push_back({n - 5, n - 4, n - 3});
  EXPECT_EQ(countBasins(), expected);
  shape.triangles.push_back({n - 2, n - 1, n});
  EXPECT_EQ(countBasins(), expected);
}

// Some triangles listed again, and all of them: each counts once, and its copies lead to the same basin.
TEST(Segmentation, TakesTrianglesListedTwice) {
  const support::Shape once = support::PlateauTerrain(20, 10, 20, 2, 4);
  const auto run = [](const support::Shape& shape, Data& data) {
    const auto watershed =
        VRKPolyWatershedSegmentationOperator::CreateInstance(*MakeMesh(shape), VRKGetDefaultTolerance());
    EXPECT_EQ(watershed->Run(data), S_OK);
    return watershed->GetMesh();
  };
  Data expected;
  const auto mesh = run(once, expected);
  const int nbOnce = static_cast<int>(once.triangles.size());
  for (const int step : {200, 7, 1}) {
    support::Shape twice = once;
    for (int i = 0; i < nbOnce; i += step) {
      const auto [a, b, c] = once.triangles[i];
      // Copies with an even place start at another corner but run the same way round, the others
      // run the opposite way. A copy must be recognised in both forms.
      twice.triangles.push_back(i % 2 == 0 ? std::array{b, c, a} : std::array{c, b, a});
    }
    Data data;
    const auto divided = run(twice, data);
    ASSERT_EQ(data.m_Cells.size(), expected.m_Cells.size());
    for (const auto& [id, cell] : expected.m_Cells)
      EXPECT_NEAR(data.m_Cells.at(id).m_Area2D, cell.m_Area2D, 1e-6);
    for (int copy = nbOnce + 1; copy <= static_cast<int>(twice.triangles.size()); ++copy) {
      // Copies are numbered on from the originals, one for each step. With a step of 7, the third
      // copy belongs to triangle 2 * 7 + 1 = 15.
      const int first = (copy - nbOnce - 1) * step + 1;
      // If the original is whole, the copy leads to it; if it was cut, the copy leads to the same
      // parts.
      ASSERT_EQ(data.m_SubTriangles.at(copy),
                divided->IsValidTriangle(first) ? std::vector{first} : data.m_SubTriangles.at(first));
    }
  }
}

// One that lies over two neighbours changes no basin, whichever number it has, and leads to one.
TEST(Segmentation, TakesStrayTriangles) {
  const support::Shape ground = support::HillyTerrain(20, 10, 60, 4);
  const auto expected = SegmentedTerrain(ground).data.m_Cells;
  // A row has 21 vertices, so 23 more is one row up and two places on. The last start, 229, is the
  // 19th of its row, and v + 2 = 231 still belongs to that row.
  for (int v = 45; v < 240; v += 23)  // between three vertices of a row
    for (const bool isFirst : {false, true}) {
      support::Shape odd = ground;
      odd.triangles.insert(isFirst ? odd.triangles.begin() : odd.triangles.end(), {v, v + 2, v + 1});
      const Data data = SegmentedTerrain(odd).data;
      ASSERT_EQ(data.m_Cells.size(), expected.size());
      for (const auto& [id, cell] : expected)
        EXPECT_NEAR(data.m_Cells.at(id).m_Area2D, cell.m_Area2D, 1e-6) << v;
      // Listed first, the stray triangle has number 1 and moves the others up by one; listed last,
      // it has the highest number. Either way it is gone from the mesh and leads to parts that
      // remain.
      EXPECT_TRUE(data.m_SubTriangles.contains(isFirst ? 1 : static_cast<int>(odd.triangles.size())));
    }
}

// Two vertices at one point, as surveys give them, change no basin.
TEST(Segmentation, TakesDoubledPoints) {
  const auto getAreas = [](const support::Shape& shape) {
    const auto [terrain, mesh, watershed, data] = SegmentedTerrain(shape);
    // A 0 means no basin. There must be as many as there are entries without a triangle, so each
    // triangle of the mesh has found its basin.
    EXPECT_EQ(std::count(data.m_TriangleBasins.begin(), data.m_TriangleBasins.end(), 0),
              static_cast<int>(data.m_TriangleBasins.size()) - mesh->GetNbTriangles());
    std::vector<double> areas;
    for (const auto& [bottom, cell] : data.m_Cells) areas.push_back(cell.m_Area2D);
    // Welding changes the vertex numbers and with them those of the basins, so the areas are
    // compared in order of size.
    std::sort(areas.begin(), areas.end());
    return areas;
  };
  for (const std::size_t neighbour : {1, 21, 22}) {  // in the row, in the next one, across a cell
    support::Shape doubled = support::HillyTerrain(20, 10, 60, 4);
    for (std::size_t i = 25; i < 410; i += 35) doubled.points[i] = doubled.points[i + neighbour];
    support::Shape once = support::Welded(doubled);
    // Welding leaves triangles with the same corner twice. They are taken out, so that the
    // reference is a plain terrain without any doubled point.
    std::erase_if(once.triangles,
                  [](const std::array<int, 3>& t) { return t[0] == t[1] || t[1] == t[2] || t[2] == t[0]; });
    const std::vector<double> areas = getAreas(doubled), expected = getAreas(once);
    ASSERT_EQ(areas.size(), expected.size());
    for (std::size_t i = 0; i < areas.size(); ++i) EXPECT_NEAR(areas[i], expected[i], 1e-6);
  }
}

// Squares of such coordinates leave the range of numbers.
TEST(Segmentation, RefusesSizesBeyondReckoning) {
  // At 1e100 the square of a length, 1e200, still fits into a double, but the square of an area,
  // 1e400, does not. At 1e-150 that square, 1e-600, sinks to 0.
  for (const double scale : {1e-150, 1e100, 1e150, 1e300}) {
    const auto terrain = MakeMesh(support::Scaled(support::HillyTerrain(10, 1, 5, 7), scale));
    for (const VRKTolerance& tolerance :
         {VRKGetDefaultTolerance(), VRKPolyFlatAreaTilter::SuggestTolerance(*terrain)}) {
      Data data;
      EXPECT_EQ(VRKPolyWatershedSegmentationOperator::CreateInstance(*terrain, tolerance)->Run(data), E_FAIL);
      EXPECT_TRUE(data.m_Cells.empty());
    }
  }
}

TEST(Segmentation, RefusesNeighboursThatRunTheSameWay) {
  class Codes : public VRKIPolyOperatorObserver {
   public:
    void SetErrorCode(int code) override { last = code; }
    std::atomic<int> last{0};
  } codes;
  auto turned = support::RandomTerrain(6, 10, 5, 1);
  // Swapping two corners turns one triangle over, so it runs along its shared edges in the same
  // direction as its neighbours.
  std::swap(turned.triangles[20][0], turned.triangles[20][1]);
  const auto terrain = MakeMesh(turned);
  const auto watershed =
      VRKPolyWatershedSegmentationOperator::CreateInstance(*terrain, VRKGetDefaultTolerance());
  watershed->SetObserver(&codes);
  std::ostringstream messages;
  std::ostream* const target = VRKHVMOutput::SetTarget(&messages);
  Data data;
  const HRESULT status = watershed->Run(data);
  // Put back before the checks, as the stream is local and later messages must not go to it.
  VRKHVMOutput::SetTarget(target);
  EXPECT_EQ(status, E_FAIL);
  EXPECT_EQ(codes.last, 42);
  EXPECT_NE(messages.str().find("neighbouring triangles run along their edge in the same direction"),
            std::string::npos);
  EXPECT_TRUE(data.m_Cells.empty());
}

// The tilted heights can be read once only; merging needs them.
TEST(Segmentation, RestoresTheHeightsOnce) {
  const auto terrain = MakeMesh(support::PlateauTerrain(20, 10, 12, 2, 5));
  const auto watershed =
      VRKPolyWatershedSegmentationOperatorPriv::CreateInstancePriv(*terrain, VRKGetDefaultTolerance());
  Data data;
  EXPECT_EQ(watershed->Unflatten(data), E_FAIL);  // before a run
  ASSERT_EQ(watershed->Run(data), S_OK);
  const std::vector<double> tilted = data.m_TiltedHeights;
  // The run has already restored the heights itself, so a second call is refused and must leave
  // the tilted heights in the record untouched.
  EXPECT_EQ(watershed->Unflatten(data), E_FAIL);
  ASSERT_EQ(data.m_TiltedHeights.size(), tilted.size());
  for (std::size_t v = 1; v < tilted.size(); ++v) ASSERT_EQ(data.m_TiltedHeights[v], tilted[v]);
}

TEST(Segmentation, HandsOutWhatOthersBuildOn) {
  const auto terrain = MakeMesh(support::RandomTerrain(12, 10, 8, 3));
  const auto watershed =
      VRKPolyWatershedSegmentationOperatorPriv::CreateInstancePriv(*terrain, VRKGetDefaultTolerance());
  // Before a run two of these throw, while the index operator is merely null, so callers have to
  // guard against both.
  EXPECT_THROW(watershed->GetSlopesAtVertices(), std::runtime_error);
  EXPECT_THROW(watershed->GetRidgeValleyOpe(), std::runtime_error);
  EXPECT_EQ(watershed->GetIndexOpe(), nullptr);
  watershed->EnableDegenerateEdges();

  // With the variable set, the run writes its input to the folder for temporary files. It is unset
  // right afterwards so that other tests do not write there too.
  setenv("WATERSHED_DUMP_TERRAIN", "1", 1);
  Data data;
  ASSERT_EQ(watershed->Run(data), S_OK);
  unsetenv("WATERSHED_DUMP_TERRAIN");
  const std::string dump = std::filesystem::temp_directory_path() / "inputmesh.obj";
  EXPECT_EQ(support::ReadObj(dump).triangles.size(), static_cast<std::size_t>(terrain->GetNbTriangles()));
  std::filesystem::remove(dump);

  EXPECT_TRUE(watershed->GetDegenerateEdges().empty());
  EXPECT_TRUE(watershed->GetFlows().empty());

  // Slopes, ridges and valleys are those of the terrain as it was traced.
  VRKPolyDropPathOnTerrainOperatorImpl drop(*terrain, VRKGetDefaultTolerance());
  ASSERT_EQ(drop.Init(), S_OK);
  // Equal counts, and each valley of the one found in the other, make the two sets the same.
  EXPECT_EQ(watershed->GetRidgeValleyOpe()->GetNbValleyEdges(), drop.GetRidgeValleyOpe()->GetNbValleyEdges());
  for (const auto& edge : drop.GetRidgeValleyOpe()->GetValleys())
    EXPECT_TRUE(watershed->GetRidgeValleyOpe()->IsValleyEdge({edge.vertex1, edge.vertex2}));
  const auto slopes = watershed->GetSlopesAtVertices();
  for (const int v : terrain->GetVertexIterator()) {
    const std::vector<Slope> expected = drop.GetSlopesAtVertices().GetAll(v, 1);
    // Vertices without a slope have no entry at all, so a lookup must ask first whether there is
    // one.
    ASSERT_EQ(slopes.contains(v), !expected.empty());
    for (std::size_t i = 0; i < expected.size(); ++i) {
      EXPECT_EQ(slopes.at(v)[i].m_Direction, expected[i].m_Direction);
      EXPECT_EQ(slopes.at(v)[i].m_Elem.m_Exit, expected[i].m_Elem.m_Exit);
    }
  }
}

}  // namespace
