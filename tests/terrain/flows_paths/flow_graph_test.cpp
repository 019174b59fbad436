/*
 * Checks how the rain on a triangle mesh runs down into valley edges and along these to where they
 * end. Water is measured as plan area, one unit per unit of ground, so what leaves the triangles
 * can be balanced against the area of the terrain. ComputeFlows runs a new operator for a mesh and
 * GetBalance adds up the triangle flows of its graph. Other tests compare two runs, or use the
 * contributions operator and the tributary estimator on the same kind of flows. Where no water may
 * stay behind, flat ground has to be tilted before the flows are computed.
 */
#include "VRKPolyWatershedFlowGraphOpe.h"

#include <gtest/gtest.h>

#include <cmath>

#include "VRKPolyFlatAreaTilter.h"
#include "VRKPolyWatershedContributionsOperator.h"
#include "VRKPolyWatershedTributaryEstimator.h"
#include "support/measures.h"
#include "support/terrains.h"

namespace {

using Graph = VRKPolyWatershedFlowGraph;

// Uses EXPECT_EQ because ASSERT_EQ needs a function that returns void. After a failure the caller
// may therefore get a null graph.
std::shared_ptr<Graph> ComputeFlows(const VRKIPolyMesh& terrain, const VRKTolerance& tolerance,
                                    int mode = 0) {
  const auto ope = VRKPolyWatershedFlowGraphOpe::CreateInstance(terrain, tolerance);
  ope->SetFlowMode(mode);
  std::shared_ptr<Graph> graph;
  EXPECT_EQ(ope->Run(graph), S_OK);
  return graph;
}

// Where the water of a terrain has gone.
struct Balance {
  double ontoValleys = 0, overBorder = 0, left = 0;
  // Triangles that hold water but pass none of it on.
  int nbSinks = 0;
};
// Sorts the water of each triangle by its outgoing links. A link that ends on an edge is final and
// counts for the border or for a valley; one that leads into another triangle only enters the sum
// for its own triangle, or the same water would be counted again further down.
Balance GetBalance(const VRKIPolyMesh& terrain, const Graph& graph) {
  Balance balance;
  for (const int t : terrain.GetTriangleIterator()) {
    const Graph::TriangleFlow_t& flow = graph.m_TriangleFlows[t];
    double out = 0;
    for (const Graph::FlowLink_t& link : flow.m_Out) {
      if (link.m_Coeff < 0) continue;
      out += link.m_Coeff;
      if (!link.m_EndsOnEdge) continue;
      (terrain.IsBoundaryEdge(link.m_Vertex1, link.m_Vertex2) ? balance.overBorder : balance.ontoValleys) +=
          link.m_Coeff;
    }
    if (out > 0) {
      // A triangle has to hand on all that it gathered, its own rain included. The margin is
      // relative because areas differ by many orders of magnitude between the tests.
      EXPECT_NEAR(out, flow.m_CumulatedCoeff, 1e-9 * flow.m_CumulatedCoeff);
    } else if (flow.m_CumulatedCoeff > 0) {  // no rain falls on a wall
      balance.left += flow.m_CumulatedCoeff;
      ++balance.nbSinks;
    }
  }
  return balance;
}

// A cone whose outer ring is turned against the inner one: the triangles between them feed each other.
support::Shape MakeTwistedCone() {
  // Vertex 1 is the apex, 2 to 13 are the inner ring and 14 to 25 the outer one, as mesh numbers
  // start at 1.
  support::Shape cone;
  cone.points.push_back({});
  for (const double radius : {1.0, 2.0})
    for (int i = 0; i < 12; ++i) {
      // One step is 30 degrees, so the outer ring is turned by 2.5 steps, or 75 degrees.
      const double angle = support::kFullTurn / 12 * (i + (radius == 2 ? 2.5 : 0));
      cone.points.push_back({radius * std::cos(angle), radius * std::sin(angle), -radius});
    }
  for (int i = 0; i < 12; ++i) {
    // Closes the ring: for i = 11, next is 0 and the three triangles are 1-13-2, 13-25-14 and
    // 13-14-2.
    const int next = (i + 1) % 12;
    cone.triangles.push_back({1, 2 + i, 2 + next});
    cone.triangles.push_back({2 + i, 14 + i, 14 + next});
    cone.triangles.push_back({2 + i, 14 + next, 2 + next});
  }
  return cone;
}

// Hills with vertical walls, up to twenty units high: some vertices stand above their neighbours.
support::Shape MakeWalls() {
  support::Shape hills = support::HillyTerrain(20, 10, 60, 4);
  // A row has 21 points. Each chosen point takes the plan position of its right neighbour but
  // keeps its own height, which makes the edge between them vertical. The last point of a row,
  // such as 209 = 9 * 21 + 20, is left out because its successor starts the next row.
  for (std::size_t i = 22; i < 410; i += 17)
    if (i % 21 < 20)
      std::tie(hills.points[i].x, hills.points[i].y) = std::tie(hills.points[i + 1].x, hills.points[i + 1].y);
  return hills;
}

// A second run sees the heights as they are then.
TEST(FlowGraph, FollowsEditedHeights) {
  const support::Shape before = support::HillyTerrain(20, 10, 60, 3),
                       after = support::HillyTerrain(20, 10, 60, 4);
  const auto terrain = support::MakeMesh(before);
  const auto expected = ComputeFlows(*support::MakeMesh(after), VRKGetDefaultTolerance());
  const auto ope = VRKPolyWatershedFlowGraphOpe::CreateInstance(*terrain, VRKGetDefaultTolerance());
  std::shared_ptr<Graph> first, second;
  ASSERT_EQ(ope->Run(first), S_OK);
  // Both shapes have the same grid, so vertex v belongs to point v - 1 of the list.
  for (const int v : terrain->GetVertexIterator()) terrain->SetVertexPosition(v, after.points[v - 1]);
  ASSERT_EQ(ope->Run(second), S_OK);
  // Shows that the two terrains differ in their flows; otherwise the next check would pass even if
  // the second run had kept the old heights.
  EXPECT_NE(first->m_ValleyEdgeFlows, expected->m_ValleyEdgeFlows);
  EXPECT_EQ(second->m_ValleyEdgeFlows, expected->m_ValleyEdgeFlows);
}

TEST(FlowGraph, LosesNoWater) {
  const support::Shape hills = support::HillyTerrain(60, 10, 60, 3);
  const struct {
    const char* name;
    support::Shape shape;
    // Has to stay below the grid step. Scaled by 1e-5, a step of 10 becomes 1e-4, which a
    // resolution of 0.001 would swallow.
    double resolution;
  } cases[] = {
      {"hills", hills, 0.001},
      {"turned and moved", support::Moved(support::Turned(hills, {0, 0, 1}, 1), {4e5, 5e6, 100}), 0.001},
      {"upside down in the list", support::Renumbered(hills, 1), 0.001},
      {"degrees", support::Scaled(hills, 1e-5), 1e-10},
      {"noise", support::RandomTerrain(50, 10, 30, 2), 0.001},
      {"plateaus", support::PlateauTerrain(50, 10, 20, 1, 3), 0.001},
      {"twisted cone", MakeTwistedCone(), 0.001},
      {"walls", MakeWalls(), 0.001},
  };
  for (const auto& [name, shape, resolution] : cases) {
    SCOPED_TRACE(name);
    const auto terrain = support::MakeMesh(shape);
    // Comes before the flows, since level triangles have no way down and would show up as sinks.
    ASSERT_EQ(VRKPolyFlatAreaTilter::CreateInstance(*terrain, VRKTolerance(resolution))->Run(), S_OK);
    const auto graph = ComputeFlows(*terrain, VRKTolerance(resolution));
    ASSERT_TRUE(graph);
    const Balance balance = GetBalance(*terrain, *graph);
    const double area = support::PlanArea(*terrain);
    EXPECT_NEAR(balance.ontoValleys + balance.overBorder, area, 1e-9 * area);
    EXPECT_EQ(balance.nbSinks, 0);

    // What runs into the valleys arrives where their ways end.
    const auto& [nodes, edges] = graph->m_EdgeGraph;
    double begun = 0, arrived = 0;
    for (const auto& edge : edges) {
      begun += edge.m_Flow;
      // Only edges into a node without a way out count as arrival, as the others pass their water
      // on. With 2 entering on A-B and 3 on B-C, 5 have begun and B-C brings 5 to C.
      if (nodes[edge.m_To].m_Out.empty()) arrived += edge.m_CumulatedFlow;
    }
    EXPECT_NEAR(arrived, begun, 1e-9 * begun);
  }
}

TEST(FlowGraph, FindsTheWaterOfAValley) {
  const auto terrain = support::MakeMesh(support::Moved(
      support::Terrain(20, 40, 1, [](double x, double y) { return std::abs(x - 10) + 0.1 * y; }),
      {-10, 0, 0}));
  const auto graph = ComputeFlows(*terrain, VRKGetDefaultTolerance());
  ASSERT_TRUE(graph);
  // The ground covers 20 * 40 = 800. Water drifts 0.1 towards the low end for each unit it moves
  // sideways, so at distance d from the valley the lowest 0.1 * d leaves over the border first.
  // From 0 to 10 that makes 5 on each side, which leaves 790.
  EXPECT_NEAR(GetBalance(*terrain, *graph).ontoValleys, 790, 1);
  EXPECT_EQ(graph->m_ValleyEdgeFlows.size(), 40u);

  // The edges add up downhill, and the last one has it all.
  double sum = 0, largest = 0;
  for (const auto& [edge, flow] : graph->m_ValleyEdgeFlows) sum += flow;
  for (const auto& edge : graph->m_EdgeGraph.m_Edges) {
    EXPECT_GT(graph->m_EdgeGraph.m_Nodes[edge.m_From].m_Point.m_Point.z,
              graph->m_EdgeGraph.m_Nodes[edge.m_To].m_Point.m_Point.z);
    // Cumulated flow grows downhill, so the largest value belongs to the last edge of the single
    // valley.
    largest = std::max(largest, edge.m_CumulatedFlow);
  }
  EXPECT_NEAR(largest, sum, 1e-9 * sum);
}

// A drop path that is given follows every way from the end of a valley down to its own end; otherwise a way
// ends where it meets an earlier one, and the water runs on along that. Many valleys of a rough slope share
// its foot.
TEST(FlowGraph, JoinsTheWaysOfTheWater) {
  support::Shape slope = support::RandomTerrain(120, 1, 0.15, 8);
  // The tilt outweighs much of the roughness, so that many ways run down to the same side.
  for (VRKMathPoint& p : slope.points) p.z += 0.3 * p.x + 0.1 * p.y;
  for (const support::Shape& shape :
       {slope, support::Moved(support::Turned(slope, {0, 0, 1}, 2), {612345, 4812345, 0}),
        support::HillyTerrain(80, 10, 60, 3), support::PlateauTerrain(80, 10, 20, 1, 3), MakeWalls()}) {
    const auto terrain = support::MakeMesh(shape);
    ASSERT_EQ(VRKPolyFlatAreaTilter::CreateInstance(*terrain, VRKGetDefaultTolerance())->Run(), S_OK);
    const auto joined = ComputeFlows(*terrain, VRKGetDefaultTolerance());
    const auto ope = VRKPolyWatershedFlowGraphOpe::CreateInstance(*terrain, VRKGetDefaultTolerance());
    auto drop = VRKPolyDropPathOnTerrainOperator::CreateInstance(*terrain, VRKGetDefaultTolerance());
    drop->ChangeSlopeTestStatus(false);
    // The operator takes the drop path over, and drop is not to be used after this.
    ope->SetFlowOpe(std::move(drop));
    std::shared_ptr<Graph> single;
    ASSERT_EQ(ope->Run(single), S_OK);

    const auto &edges = joined->m_EdgeGraph.m_Edges, &expected = single->m_EdgeGraph.m_Edges;
    // Both graphs have to list edges and nodes in the same order, since the loop compares them by
    // index. Equal sizes keep that index in range.
    ASSERT_EQ(edges.size(), expected.size());
    ASSERT_EQ(joined->m_EdgeGraph.m_Nodes.size(), single->m_EdgeGraph.m_Nodes.size());
    for (std::size_t i = 0; i < edges.size(); ++i) {
      ASSERT_EQ(edges[i].m_From, expected[i].m_From);
      ASSERT_EQ(edges[i].m_To, expected[i].m_To);
      ASSERT_NEAR(edges[i].m_CumulatedFlow, expected[i].m_CumulatedFlow, 1e-9 * expected[i].m_CumulatedFlow);
    }
  }
}

// The ground above a triangle, found on its links; its flow is what the links bring in.
TEST(FlowGraph, TellsWhereTheWaterOfATriangleComesFrom) {
  const auto terrain = support::MakeMesh(MakeTwistedCone());
  const std::shared_ptr<const Graph> graph = ComputeFlows(*terrain, VRKGetDefaultTolerance());
  const auto contributions = VRKPolyWatershedContributionsOperator::CreateInstance(*terrain, graph);
  ASSERT_EQ(contributions->Init(), S_OK);
  VRKPolyPtr<VRKIPolyMesh> area;
  std::map<int, double> flows;
  for (const int triangle : {2, 20}) {  // each one between the rings has all the others above it
    ASSERT_EQ(contributions->Run(triangle, area, flows), S_OK);
    EXPECT_EQ(area->GetNbTriangles(), 36);
    EXPECT_EQ(flows.size(), 36u);
    // Compared without a margin: the value has to be the one stored in the graph.
    EXPECT_EQ(flows.at(triangle), graph->m_TriangleNodes[triangle].m_CumulatedCoeff);
    // These triangles feed each other in a circle, yet no water may be counted twice on its way
    // round, so the whole plan area is the upper limit.
    EXPECT_LE(flows.at(triangle), support::PlanArea(*terrain));
  }
  // The cone has triangles 1 to 36, so 37 is the first number past the end.
  for (const int unknown : {-1, 0, 37, 99999}) EXPECT_LT(contributions->Run(unknown, area, flows), 0);
}

TEST(TributaryEstimator, SharesTheInflowOfATriangle) {
  const auto terrain = support::MakeMesh(support::HillyTerrain(30, 10, 30, 4));
  using Estimator = VRKPolyWatershedTributaryEstimator;
  const auto estimator = Estimator::CreateInstance(*terrain, VRKGetDefaultTolerance());
  Estimator::TributaryGraph_t graph;
  EXPECT_LT(estimator->Run(graph), 0);  // without a drop path
  const auto drop = VRKPolyDropPathOnTerrainOperator::CreateInstance(*terrain, VRKGetDefaultTolerance());
  ASSERT_EQ(drop->Init(), S_OK);
  // Lent as a plain pointer, so drop has to live as long as the estimator uses it.
  estimator->SetFlowOpe(drop.get());
  ASSERT_EQ(estimator->Run(graph), S_OK);
  const auto same = ComputeFlows(*terrain, VRKGetDefaultTolerance());
  EXPECT_EQ(graph.m_ValleyEdgeFlows, same->m_ValleyEdgeFlows);
  EXPECT_FALSE(graph.m_OutletPaths.empty());

  for (const int t : terrain->GetTriangleIterator()) {
    std::vector<Estimator::Tributary_t> tributaries;
    ASSERT_EQ(estimator->GetTributaries(t, graph.m_TriangleFlows, tributaries), S_OK);
    // The list starts with the triangle itself at its full share, and what lies above it follows.
    EXPECT_EQ(tributaries[0].m_Triangle, t);
    EXPECT_EQ(tributaries[0].m_Fraction, 1);
    double sum = 0;
    for (const auto& link : graph.m_TriangleFlows[t].m_In)
      for (const auto& tributary : tributaries)
        if (tributary.m_Triangle == link.m_Triangle) sum += tributary.m_Fraction;
    // The shares of the direct neighbours above make up the whole inflow, for example 0.75 and
    // 0.25. A triangle that nothing runs into has only itself in the list, so its sum is 0.
    EXPECT_NEAR(sum, tributaries.size() > 1 ? 1 : 0, 1e-9) << t;
  }
  std::vector<Estimator::Tributary_t> tributaries;
  EXPECT_LT(estimator->GetTributaries(0, graph.m_TriangleFlows, tributaries), 0);
  EXPECT_LT(estimator->GetTributaries(99999, graph.m_TriangleFlows, tributaries), 0);
}

// A river that ends in a pit goes on from there: up to a saddle, down into the next basin.
TEST(TributaryEstimator, LeadsRiversThroughBasins) {
  const auto terrain = support::MakeMesh(support::HillyTerrain(40, 10, 60, 4));
  const auto drop = VRKPolyDropPathOnTerrainOperator::CreateInstance(*terrain, VRKGetDefaultTolerance());
  ASSERT_EQ(drop->Init(), S_OK);
  const auto extender =
      VRKPolyWatershedPathExtender::CreateInstance(*terrain, VRKGetDefaultTolerance(), false);
  ASSERT_EQ(extender->Run(VRKMathInfinite), S_OK);
  const auto estimator =
      VRKPolyWatershedTributaryEstimator::CreateInstance(*terrain, VRKGetDefaultTolerance());
  estimator->SetFlowOpe(drop.get());
  // Index 0 counts the steps without the path extender, index 1 those with it.
  std::array<std::size_t, 2> nbSteps{};
  for (const bool isExtended : {false, true}) {
    // The same estimator serves both rounds; a null pointer means that rivers stop where their own
    // way down ends.
    estimator->SetPathExtender(isExtended ? extender.get() : nullptr);
    VRKPolyWatershedTributaryEstimator::TributaryGraph_t graph;
    ASSERT_EQ(estimator->Run(graph), S_OK);
    for (const auto& path : graph.m_OutletPaths) {
      nbSteps[isExtended] += path.size();
      // Each step has to begin where the one before it ended, also where a river passes from its
      // drop path to the added way.
      for (std::size_t i = 1; i < path.size(); ++i)
        ASSERT_LT(path[i].m_Start.m_Point.DistanceTo(path[i - 1].m_End.m_Point), 1e-6);
    }
  }
  EXPECT_GT(nbSteps[1], 2 * nbSteps[0]);
}

// Where a valley divides, the less steep edges take nothing in mode 0 and a share in mode 1; in other modes
// nothing is handed on.
TEST(FlowGraph, DividesWaterByTheFlowMode) {
  const auto terrain = support::MakeMesh(support::RandomTerrain(40, 10, 30, 4));
  // Water counts again on each edge that it passes. Three edges in a row that take in 1 each give
  // 1 + 2 + 3 = 6 when it is handed on, but only 3 in mode 2.
  std::array<double, 3> sums{};
  for (int mode = 0; mode < 3; ++mode) {
    const auto graph = ComputeFlows(*terrain, VRKGetDefaultTolerance(), mode);
    for (const auto& edge : graph->m_EdgeGraph.m_Edges) sums[mode] += edge.m_CumulatedFlow;
  }
  EXPECT_LT(sums[2], 0.9 * sums[0]);
  EXPECT_LT(sums[0], sums[1]);
}

// An interruption is no failure: Run returns S_OK but leaves the graph null, so callers have to
// check both.
TEST(FlowGraph, HasNoGraphWhenALentOperatorWasInterrupted) {
  class Interruption final : public VRKIPolyOperatorObserver {
   public:
    bool IsInterrupted() override { return true; }
  };
  const auto terrain = support::MakeMesh(support::HillyTerrain(10, 10, 30, 4));
  const VRKTolerance& tolerance = VRKGetDefaultTolerance();
  auto drop = VRKPolyDropPathOnTerrainOperator::CreateInstance(*terrain, tolerance);
  ASSERT_EQ(drop->Init(), S_OK);
  Interruption observer;
  const auto slopes = VRKPolySteepestSlopeOperator::CreateInstance(*terrain, tolerance);
  // Only the slope operator is interrupted. The drop path is initialised before that, so it can't
  // be the one that stops the run.
  slopes->SetObserver(&observer);
  const auto ope = VRKPolyWatershedFlowGraphOpe::CreateInstance(*terrain, tolerance);
  ope->SetFlowOpe(std::move(drop));  // has all that it needs
  ope->SetSlopeOpe(slopes.get());
  std::shared_ptr<Graph> graph;
  EXPECT_EQ(ope->Run(graph), S_OK);
  EXPECT_FALSE(graph);
  slopes->SetObserver(nullptr);
  // The same operator works again once the observer is gone, so the interrupted run leaves nothing
  // behind that blocks it.
  EXPECT_EQ(ope->Run(graph), S_OK);
  EXPECT_TRUE(graph);
}

// Nothing of a failed run stays with a drop path that was given.
TEST(FlowGraph, ServesAfterAFailure) {
  const support::Shape after = support::HillyTerrain(30, 10, 60, 2);
  const auto terrain = support::MakeMesh(support::HillyTerrain(30, 10, 60, 1));
  // Builds the operator and its drop path on the terrain as it is at the time of the call; the
  // second call gives an unused pair to compare with.
  const auto make = [&] {
    auto drop = VRKPolyDropPathOnTerrainOperator::CreateInstance(*terrain, VRKGetDefaultTolerance());
    drop->ChangeSlopeTestStatus(false);
    auto ope = VRKPolyWatershedFlowGraphOpe::CreateInstance(*terrain, VRKGetDefaultTolerance());
    ope->SetFlowOpe(std::move(drop));
    return ope;
  };
  const auto used = make();
  std::shared_ptr<Graph> graph, expected;
  // Gives an inner edge a third triangle, which the run has to refuse.
  const int onInnerEdge = terrain->AddTriangle(480, 481, terrain->AddVertex({155, 155, 300}));
  ASSERT_LT(used->Run(graph), 0);
  terrain->RemoveTriangle(onInnerEdge);
  // New heights as well, so that anything kept from the failed run would lead to other flows than
  // those of the new operator.
  for (std::size_t i = 0; i < after.points.size(); ++i)
    terrain->SetVertexPosition(static_cast<int>(i) + 1, after.points[i]);
  ASSERT_EQ(used->Run(graph), S_OK);
  ASSERT_EQ(make()->Run(expected), S_OK);
  const auto getFlows = [](const Graph& flows) {
    std::vector<double> ofEdges;
    for (const auto& edge : flows.m_EdgeGraph.m_Edges) ofEdges.push_back(edge.m_CumulatedFlow);
    return ofEdges;
  };
  // Both runs do the same arithmetic on the same mesh, so the flows have to match exactly.
  EXPECT_EQ(getFlows(*graph), getFlows(*expected));
}

TEST(FlowGraph, TakesSmallAndFlatTerrain) {
  const auto single = VRKIPolyMesh::New(std::vector<VRKMathPoint>{{0, 0, 0}, {10, 0, 3}, {5, 10, 10}},
                                        std::vector<std::array<int, 3>>{{1, 2, 3}});
  auto graph = ComputeFlows(*single, VRKGetDefaultTolerance());
  // Base 10 and height 10 in plan give 50, and with no neighbour all of it leaves over the border.
  EXPECT_NEAR(GetBalance(*single, *graph).overBorder, 50, 1e-9);
  EXPECT_TRUE(graph->m_EdgeGraph.m_Nodes.empty());
  // Triangle numbers start at 1, so entry 0 is a filler and is marked with -1.
  EXPECT_EQ(graph->m_TriangleNodes[0].m_Triangle, -1);

  const auto level = support::MakeMesh(support::Patch(10, 10, 3, 3));
  graph = ComputeFlows(*level, VRKGetDefaultTolerance());
  // Not tilted here, so the whole 10 by 10 stays where it fell.
  EXPECT_NEAR(GetBalance(*level, *graph).left, 100, 1e-9);

  const auto nothing = VRKIPolyMesh::New();
  EXPECT_TRUE(ComputeFlows(*nothing, VRKGetDefaultTolerance())->m_ValleyEdgeFlows.empty());

  // Both triangles run along their common edge from 1 to 2. Neighbours with the same orientation
  // would use it in opposite directions, so the second one faces down.
  const auto turned =
      VRKIPolyMesh::New(std::vector<VRKMathPoint>{{0, 0, 0}, {10, 0, 3}, {5, 10, 10}, {5, -5, 1}},
                        std::vector<std::array<int, 3>>{{1, 2, 3}, {1, 2, 4}});
  EXPECT_LT(VRKPolyWatershedFlowGraphOpe::CreateInstance(*turned, VRKGetDefaultTolerance())->Run(graph), 0);
  // The graph still held the result for the level ground, so a failed run has to reset it.
  EXPECT_FALSE(graph);
}

}  // namespace
