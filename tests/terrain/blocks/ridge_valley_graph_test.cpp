/*
 * Chains the ridge and valley edges of synthetic terrains into graphs and checks their structure,
 * their extensions to pits and peaks, and the filters that thin those out. A helper computes the
 * edges and then the graph in its constructor, so most tests just build it with different options
 * and compare element counts against the graph without extensions. Further tests cover thread
 * count, interruption, a flow operator that is not ready, and the path filters on a path made by
 * hand.
 */
#include <gtest/gtest.h>
#include <tbb/concurrent_set.h>
#include <tbb/global_control.h>

#include <optional>
#include <set>

#include "VRKPolyRidgeValleyGraphOperator.h"
#include "blocks/extension_filters.h"
#include "support/terrains.h"

namespace {

using Graph = VRKPolyRidgeValleyGraph;

// The edges operator is built from the mesh, so the mesh must be declared first: members are
// initialised in this order and destroyed in reverse. Without options the graph holds no
// extensions.
struct GraphOfTerrain {
  VRKPolyPtr<VRKIPolyMesh> mesh;
  std::unique_ptr<VRKPolyRidgeValleyOperator> edges;
  Graph graph;

  explicit GraphOfTerrain(const support::Shape& shape,
                          const VRKPolyRidgeValleyGraphOperator::ExtensionOptions_t* options = nullptr)
      : mesh(support::MakeMesh(shape)),
        edges(VRKPolyRidgeValleyOperator::CreateInstance(*mesh, VRKGetDefaultTolerance())) {
    edges->Run();
    const auto operator_ =
        VRKPolyRidgeValleyGraphOperator::CreateInstanceNew(*edges, *mesh, VRKGetDefaultTolerance());
    // GoogleTest's ASSERT macros cannot be used in a constructor, so a failure is recorded and the
    // test goes on.
    EXPECT_EQ(operator_->Run(options), S_OK);
    graph = operator_->GetGraph();
  }
};

// Nodes − arcs = vertices − elements, every element in one chain, chains hang together.
void ExpectSound(const Graph& graph) {
  // An open chain of k elements has k - 1 vertices between its two nodes, and a closed loop has as
  // many vertices as elements, so loops cancel out. One chain of 10 elements gives 2 nodes + 10
  // elements = 1 arc + 11 vertices.
  EXPECT_EQ(graph.m_Nodes.size() + graph.m_Elements.size(), graph.m_Arcs.size() + graph.m_Vertices.size());
  std::set<int> met;
  for (const auto* arcs : {&graph.m_Arcs, &graph.m_Loops})
    for (const Graph::Arc_t& arc : *arcs) {
      // Holds the vertex reached so far. A chain without end nodes has no fixed start, so -1
      // switches off the walk, and only its elements and types are checked.
      int at = arc.m_Ends[0] < 0 ? -1 : graph.m_Nodes[arc.m_Ends[0]].m_Vertex;
      for (const int element : arc.m_Elements) {
        // Insertion fails for an element met before. Together with the final count this proves
        // that each element lies in exactly one chain.
        EXPECT_TRUE(met.insert(element).second);
        EXPECT_EQ(graph.m_Elements[element].m_Types, arc.m_Types);
        const auto [a, b] = graph.m_Elements[element].m_Ends;
        if (at >= 0) {
          // The ends of an element come in either order, so the walk accepts both and steps to the
          // other one.
          ASSERT_TRUE(a == at || b == at);
          at = a == at ? b : a;
        }
      }
      if (at >= 0) {
        EXPECT_EQ(at, graph.m_Nodes[arc.m_Ends[1]].m_Vertex);
      }
    }
  EXPECT_EQ(met.size(), graph.m_Elements.size());
}

TEST(RidgeValleyGraph, ChainsEveryEdgeOnce) {
  for (const auto& shape : {support::HillyTerrain(40, 10, 80, 2), support::RandomTerrain(20, 10, 5, 8)}) {
    const GraphOfTerrain terrain(shape);
    ExpectSound(terrain.graph);
    EXPECT_EQ(static_cast<std::int64_t>(terrain.graph.m_Elements.size()),
              terrain.edges->GetNbRidgeEdges() + terrain.edges->GetNbValleyEdges());
  }
  EXPECT_TRUE(GraphOfTerrain(support::Patch(50, 50, 5, 5)).graph.m_Vertices.empty());
}

TEST(RidgeValleyGraph, ChainsAGutterAndARing) {
  const auto gutter = support::Terrain(10, 10, 10, [](double x, double) { return std::abs(x - 50); });
  const GraphOfTerrain line(gutter);
  ASSERT_EQ(line.graph.m_Arcs.size(), 1u);
  // The bottom of the gutter is the grid line x = 50, which crosses ten cells, hence ten edges in
  // a single arc.
  EXPECT_EQ(line.graph.m_Arcs[0].m_Elements.size(), 10u);
  // The crest is a square around (50, 50) with half side 30. It follows grid lines at 20 and 80,
  // so it closes on itself without a natural end.
  const auto dam = support::Terrain(
      10, 10, 10,
      [](double x, double y) { return -std::abs(std::max(std::abs(x - 50), std::abs(y - 50)) - 30); },
      support::Diagonals::Alternating);
  const GraphOfTerrain ring(dam);
  ExpectSound(ring.graph);
}

TEST(RidgeValleyGraph, ExtendsLooseEndsToPitsAndPeaks) {
  VRKPolyRidgeValleyGraphOperator::ExtensionOptions_t options;
  options.m_Types = {0, 1};
  const auto shape = support::HillyTerrain(40, 10, 80, 2);
  const GraphOfTerrain plain(shape), extended(shape, &options);
  ExpectSound(extended.graph);
  EXPECT_GT(extended.graph.m_Elements.size(), plain.graph.m_Elements.size());

  options.m_UseLength = true;
  // No extension is that long, so the length filter drops them all and the plain graph is left.
  options.m_Length = 1e9;
  EXPECT_EQ(GraphOfTerrain(shape, &options).graph.m_Elements.size(), plain.graph.m_Elements.size());
  options.m_UseLength = false;
  options.m_ExtensionsOnly = true;
  const GraphOfTerrain alone(shape, &options);
  // Elements that come from extensions carry zero for both types, which sets them apart from ridge
  // and valley edges.
  for (const auto& element : alone.graph.m_Elements) EXPECT_EQ(element.m_Types[0] + element.m_Types[1], 0);
  options.m_UseSlope = true;
  options.m_Slope = 1e9;  // everything is flatter
  // The option for extensions only is still set, so once the slope filter has removed every step
  // nothing remains at all.
  EXPECT_TRUE(GraphOfTerrain(shape, &options).graph.m_Elements.empty());
}

// Slopes, edges, drop paths and the graph made of them.
TEST(RidgeValleyGraphThreads, AreTheSameOnOneThreadAndOnSeveral) {
  VRKPolyRidgeValleyGraphOperator::ExtensionOptions_t options;
  options.m_Types = {0, 1};
  const auto shape = support::HillyTerrain(60, 10, 80, 3);
  std::optional<tbb::global_control> oneThread;
  // The limit holds as long as the control object lives. The optional allows it to be lifted by
  // reset before the second run, within the same scope.
  oneThread.emplace(tbb::global_control::max_allowed_parallelism, 1);
  const Graph expected = GraphOfTerrain(shape, &options).graph;
  oneThread.reset();
  const Graph graph = GraphOfTerrain(shape, &options).graph;
  // The sizes must agree before the loops index both graphs. Elements are compared by position, so
  // the numbering has to match too, not just the set of edges.
  ASSERT_EQ(graph.m_Vertices.size(), expected.m_Vertices.size());
  ASSERT_EQ(graph.m_Elements.size(), expected.m_Elements.size());
  for (std::size_t v = 0; v < graph.m_Vertices.size(); ++v)
    EXPECT_EQ(graph.m_Vertices[v].m_Position, expected.m_Vertices[v].m_Position);
  for (std::size_t e = 0; e < graph.m_Elements.size(); ++e) {
    EXPECT_EQ(graph.m_Elements[e].m_Ends, expected.m_Elements[e].m_Ends);
    EXPECT_EQ(graph.m_Elements[e].m_Types, expected.m_Elements[e].m_Types);
  }
}

// Paths across such places have steps without length.
TEST(RidgeValleyGraph, ExtendsAcrossVerticesAtOnePlace) {
  auto shape = support::HillyTerrain(14, 10, 30, 1);
  // Moves one corner of every fiftieth triangle onto another, which leaves an edge of length zero
  // and triangles without area. Triangles hold vertex numbers from 1, points are indexed from 0,
  // hence the subtraction.
  for (std::size_t t = 10; t < shape.triangles.size(); t += 50)
    shape.points[shape.triangles[t][0] - 1] = shape.points[shape.triangles[t][1] - 1];
  VRKPolyRidgeValleyGraphOperator::ExtensionOptions_t options;
  options.m_Types = {0, 1};
  const GraphOfTerrain plain(shape), extended(shape, &options);
  ExpectSound(extended.graph);
  EXPECT_GT(extended.graph.m_Elements.size(), plain.graph.m_Elements.size());
}

TEST(RidgeValleyGraph, KeepsExtensionsThatRunAlongTheLines) {
  VRKPolyRidgeValleyGraphOperator::ExtensionOptions_t options;
  options.m_Types = {0, 1};
  options.m_UseCovering = true;
  const auto shape = support::HillyTerrain(40, 10, 80, 2);
  const std::size_t plain = GraphOfTerrain(shape).graph.m_Elements.size();
  // Starts at the largest value so that the first comparison holds. After that each larger
  // covering must drop more extensions, until at 1e9 only the plain graph is left.
  std::size_t previous = std::numeric_limits<std::size_t>::max();
  for (const double covering : {0.0, 20.0, 1e9}) {
    options.m_Covering = covering;
    const std::size_t size = GraphOfTerrain(shape, &options).graph.m_Elements.size();
    EXPECT_LT(size, previous);
    previous = size;
  }
  EXPECT_EQ(previous, plain);
}

TEST(RidgeValleyGraph, KeepsNothingOfAnInterruptedRun) {
  // Counts the steps that begin, and says yes once, in the one that is named.
  struct Observer final : VRKIPolyOperatorObserver {
    std::string stop;
    std::vector<std::string> steps;
    // Progress may be called from several threads at once, which a plain set would not survive.
    tbb::concurrent_set<std::string> labels;
    bool isDue = false;
    void BeginStep(const char* name, const char* step) override {
      steps.push_back(std::string(name) + "::" + step);
      // Set anew at each step, so the request lapses if nobody asks before the next step begins.
      isDue = steps.back() == stop;
    }
    void Progress(double fraction, const char* label) override {
      if (fraction == 0) labels.insert(label);
    }
    // Says yes a single time and then no again. The operator must therefore remember the answer
    // and not rely on asking twice.
    bool IsInterrupted() override { return std::exchange(isDue, false); }
  };
  const std::string name = "VRKPolyRidgeValleyGraphOperatorImpl::";
  const auto shape = support::HillyTerrain(20, 10, 80, 2);
  const GraphOfTerrain plain(shape);
  VRKPolyRidgeValleyGraphOperator::ExtensionOptions_t options;
  options.m_Types = {0, 1};
  const auto graphs =
      VRKPolyRidgeValleyGraphOperator::CreateInstanceNew(*plain.edges, *plain.mesh, VRKGetDefaultTolerance());
  // The second name belongs to an operator used inside, so the observer must be passed on to it.
  // The empty name matches no step, as each contains \"::\", and lets the run finish.
  for (const std::string& stop :
       {name + "FindExtendableExtremities", std::string("VRKPolyVertexSlopeOperator::Run"),
        name + "FilterExtension", std::string()}) {
    Observer observer;
    observer.stop = stop;
    graphs->SetObserver(&observer);
    ASSERT_EQ(graphs->Run(&options), S_OK);
    EXPECT_EQ(graphs->IsComputed(), stop.empty()) << stop;
    // An interrupted run falls back to the graph without extensions, so the counts are equal
    // exactly when a stop was named.
    EXPECT_EQ(graphs->GetGraph().m_Elements.size() == plain.graph.m_Elements.size(), !stop.empty()) << stop;
    if (!stop.empty()) continue;
    // Steps of the operators used inside are dropped, so that the order of the graph operator's
    // own steps can be compared.
    std::erase_if(observer.steps, [&](const std::string& step) { return !step.starts_with(name); });
    EXPECT_EQ(observer.steps, (std::vector{name + "FindExtendableExtremities", name + "ComputeExtensions",
                                           name + "FilterExtension"}));
    for (const std::string& label : {name + "FilterExtension", std::string("ComputeExtensions")})
      EXPECT_TRUE(observer.labels.contains(label)) << label;
  }
}

// An initialised drop path is asked for; one that is not makes the run fail.
TEST(RidgeValleyGraph, ReportsAFlowOperatorThatCannotRun) {
  const GraphOfTerrain plain(support::HillyTerrain(20, 10, 80, 2));
  const auto graphs =
      VRKPolyRidgeValleyGraphOperator::CreateInstanceNew(*plain.edges, *plain.mesh, VRKGetDefaultTolerance());
  const auto drop = VRKPolyDropPathOnTerrainOperator::CreateInstance(*plain.mesh, VRKGetDefaultTolerance());
  graphs->SetFlowOpe(drop.get());
  VRKPolyRidgeValleyGraphOperator::ExtensionOptions_t options;
  options.m_Types = {0, 1};
  EXPECT_EQ(graphs->Run(&options), E_FAIL);
  EXPECT_FALSE(graphs->IsComputed());
  ASSERT_EQ(drop->Init(), S_OK);
  // The failed run must not spoil the object: once the drop path is initialised, the same one
  // succeeds.
  EXPECT_EQ(graphs->Run(&options), S_OK);
  EXPECT_TRUE(graphs->IsComputed());
}

TEST(ExtensionFilters, MeasureAndCutPaths) {
  // Four steps of length 5: steep, level, upright, steep.
  const std::vector<VRKMathPoint> points{{0, 0, 12}, {4, 0, 9}, {9, 0, 9}, {9, 0, 4}, {12, 0, 0}};
  std::vector<PathElem> path;
  for (std::size_t i = 0; i + 1 < points.size(); ++i)
    path.push_back({{points[i], PointPos::AtVertex(1)}, {points[i + 1], PointPos::AtVertex(1)}});
  // The length is 4 * 5 = 20 and the comparison is strict, so 20 is not longer than 20, and an
  // empty path is not longer than 0.
  EXPECT_TRUE(IsLongerThan(path, 19));
  EXPECT_FALSE(IsLongerThan(path, 20));
  EXPECT_FALSE(IsLongerThan({}, 0));

  const auto mesh = support::MakeMesh(support::Patch(1, 1, 1, 1));
  const auto slopes = VRKPolySteepestSlopeOperator::CreateInstance(*mesh, VRKGetDefaultTolerance());
  // Reads the path by reference, so it also sees the new path assigned further down.
  const auto sizesAt = [&](double slope) {
    std::vector<std::size_t> sizes;
    for (const auto& piece : SplitAtFlatSteps(slope, *slopes, path)) sizes.push_back(piece.size());
    return sizes;
  };
  EXPECT_EQ(sizesAt(0), std::vector<std::size_t>{4});  // nothing is flat
  // The slopes are 0.75, 0, upright and 4/3. At 0.5 only the level step is removed, which leaves
  // one step before it and two after.
  EXPECT_EQ(sizesAt(0.5), (std::vector<std::size_t>{1, 2}));
  // Now the first two steps are flat. Flat steps at the start leave no empty piece behind, whereas
  // one at the end does, as the case with slope 9 shows. Callers have to cope with an empty last
  // piece.
  EXPECT_EQ(sizesAt(1), std::vector<std::size_t>{2});
  EXPECT_EQ(sizesAt(9), (std::vector<std::size_t>{1, 0}));  // only the upright step is left
  // Trimming cuts at the first flat step and drops all that follows, so just the first step with
  // slope 0.75 survives.
  TrimAtFlatStep(0.5, *slopes, path);
  EXPECT_EQ(path.size(), 1u);

  // A slope of 2 % is not flatter than 2 %.
  path = {{{{0, 0, 300.4}, PointPos::AtVertex(1)}, {{10, 0, 300.2}, PointPos::AtVertex(1)}}};
  // Shows that the plain quotient falls below 0.02 through rounding alone. The filter must allow
  // for that and keep the step.
  EXPECT_LT((300.4 - 300.2) / 10, 0.02);
  EXPECT_EQ(sizesAt(0.02), std::vector<std::size_t>{1});
}

}  // namespace
