/*
 * Runs the persistence and flow operators over small synthetic terrains and compares them with
 * results worked out by hand or by a separate elder-rule routine. The persistence tests chain
 * three stages: a filtration puts vertices and edges in order of height, a pairing turns that list
 * into a merge tree, and a simplification uses the tree to change the mesh. The later tests follow
 * flows and gradients from critical vertices, including runs that an observer cuts short. Vertices
 * are numbered from 1, while the nodes of a tree are numbered from 0.
 */
#include <gtest/gtest.h>

#include <algorithm>
#include <cmath>

#include "VRKPolySimplificationOperator.h"
#include "VRKPolyVertexGradientOperator.h"
#include "blocks/flow_at_saddle.h"
#include "support/elder_rule.h"
#include "support/terrains.h"
#include "terrain/interrupter.h"

namespace {

using support::MakeMesh;
using Tree = VRKPolyPairingOperator::Tree_t;
using Kind = VRKPolyCriticalMorseIndexOperator;

// Works out the kinds afresh on the mesh as it stands now, so it can be called after a
// simplification. A vertex counts only if GetIndex succeeds, because after a failure the value in
// kind could be left over from the vertex before. Pits on the border count like inner ones.
int CountMinima(const VRKIPolyMesh& mesh) {
  const auto kinds = Kind::CreateInstance2(mesh);
  kinds->Run();
  int count = 0, kind = 0;
  for (const int v : mesh.GetVertexIterator())
    if (kinds->GetIndex(v, kind) >= 0 && (kind == Kind::Minimum || kind == Kind::BoundaryMinimum)) ++count;
  return count;
}

TEST(Persistence, FiltrationListsEachEdgeAfterItsHigherEnd) {
  const std::vector<VRKMathPoint> points{{0, 0, 2}, {1, 0, 1}, {0, 1, 3}};
  const std::vector<std::array<int, 3>> triangles{{1, 2, 3}};
  VRKPolyFiltrationOperator::Simplices_t simplices;
  ASSERT_EQ(VRKPolyFiltrationOperator::CreateInstance(*VRKIPolyMesh::New(points, triangles))
                ->RunFiltration(simplices),
            S_OK);
  std::vector<std::array<int, 2>> list;
  for (const auto& s : simplices) list.push_back({s.m_Vertex, s.m_OtherVertex});
  // A zero as second number marks the vertex itself, any other number an edge. Heights are 2, 1
  // and 3, so vertex 2 comes first, then vertex 1 with its edge down to 2. Vertex 3 is last, and
  // its edge to the lower neighbour 2 comes before the one to 1.
  EXPECT_EQ(list, (std::vector<std::array<int, 2>>{{2, 0}, {1, 0}, {1, 2}, {3, 0}, {3, 2}, {3, 1}}));
}

TEST(Persistence, MergesFollowTheElderRule) {
  for (std::uint32_t seed = 1; seed <= 4; ++seed) {
    const auto mesh = MakeMesh(support::RandomTerrain(20, 10, 10, seed));
    VRKPolyFiltrationOperator::Simplices_t simplices;
    VRKPolyFiltrationOperator::CreateInstance(*mesh)->RunFiltration(simplices);
    Tree all(Tree::AllMerges), saddles(Tree::MinimaAndSaddles);
    const auto total = VRKPolyPairingOperator::CreateTotalPairingInstance(*mesh, simplices);
    // The total pairing accepts only a tree made for all merges. The refused tree is filled by the
    // other pairing two lines below, so the refusal must leave it usable.
    EXPECT_EQ(total->Run(saddles), E_FAIL);
    ASSERT_EQ(total->Run(all), S_OK);
    ASSERT_EQ(VRKPolyPairingOperator::CreateInstance(*mesh, simplices)->Run(saddles), S_OK);
    // Each vertex but the lowest ends up in one merge, which gives one pair fewer than there are
    // vertices on a connected terrain.
    EXPECT_EQ(static_cast<int>(all.m_Pairs.size()), mesh->GetNbVertices() - 1);
    ASSERT_EQ(total->Run(all), S_OK);  // again: nothing is new
    EXPECT_EQ(static_cast<int>(all.m_Nodes.size()), mesh->GetNbVertices());
    EXPECT_EQ(static_cast<int>(all.m_Pairs.size()), mesh->GetNbVertices() - 1);
    EXPECT_EQ(all.m_Roots, std::vector{0});

    for (const Tree& tree : {all, saddles})
      for (int node = 0; node < mesh->GetNbVertices(); ++node) {
        int root = node, nbSteps = 0;
        // The count of steps keeps a cycle among the links from hanging the test. A correct tree
        // needs fewer steps than it has nodes.
        while (tree.m_Nodes[root].m_Link >= 0 && nbSteps++ < mesh->GetNbVertices())
          root = tree.m_Nodes[root].m_Link;
        ASSERT_EQ(root, 0);
      }

    // Turns pairs of nodes into pairs of heights, birth first and merge second. Pairs whose young
    // node is the saddle itself are left out: such a vertex joins a neighbour as soon as it
    // appears and never was a pit. Sorting makes the result independent of the order in which the
    // merges were found.
    const auto pairsOf = [&](const Tree& tree) {
      std::vector<std::pair<double, double>> pairs;
      for (const auto& pair : tree.m_Pairs)
        if (pair.m_Young != pair.m_Saddle)
          pairs.push_back({mesh->GetVertexPosition(tree.m_Nodes[pair.m_Young].m_Vertex).z,
                           mesh->GetVertexPosition(tree.m_Nodes[pair.m_Saddle].m_Vertex).z});
      std::sort(pairs.begin(), pairs.end());
      return pairs;
    };
    auto expected = support::ElderRulePairs(*mesh);
    // The lowest pit never merges, so its pair has an infinite end, and the trees hold no pair to
    // match it.
    std::erase_if(expected, [](const auto& pair) { return std::isinf(pair.second); });
    std::sort(expected.begin(), expected.end());
    EXPECT_EQ(pairsOf(all), expected);
    EXPECT_EQ(pairsOf(saddles), expected);
  }
}

// Heights in tenths: many pits are as deep as a threshold. Whole numbers tell which. An island has its own
// pits, and a vertex that no triangle uses takes none away, however low it is.
TEST(Persistence, SimplificationLeavesDeepPitsOnly) {
  support::Shape whole = support::RandomTerrain(20, 10, 100, 9);
  // The offset puts the final heights near 300, where tenths are not exact in binary. A pit
  // exactly as deep as the threshold then differs from it by rounding, and the operator's
  // tolerance has to absorb that.
  for (VRKMathPoint& p : whole.points) p.z = 3000 + std::round(p.z);
  const auto persistences = support::ElderRulePairs(*MakeMesh(whole));
  support::Shape land = whole;
  for (VRKMathPoint& p : land.points) p.z /= 10;
  support::Shape lands = support::Joined(land, support::Renumbered(support::Moved(land, {1000, 0, 0}), 1));
  lands.points.push_back({});
  for (const int threshold : {0, 3, 11, 30, 1000}) {
    // The comparison is strict: with threshold 3 a pit of depth 3 has to go and one of depth 4
    // stays. A pair with an infinite end passes every threshold.
    const auto nbDeep = std::ranges::count_if(
        persistences, [&](const auto& pair) { return pair.second - pair.first > threshold; });
    // Simplification changes the heights of the mesh it is given, so each threshold needs a new
    // mesh, filtration and tree.
    const auto mesh = MakeMesh(lands);
    VRKPolyFiltrationOperator::Simplices_t simplices;
    VRKPolyFiltrationOperator::CreateInstance(*mesh)->RunFiltration(simplices);
    Tree tree(Tree::AllMerges);
    VRKPolyPairingOperator::CreateTotalPairingInstance(*mesh, simplices)->Run(tree);
    const auto simplification = VRKPolySimplificationOperator::CreateInstance(*mesh, VRKTolerance(1e-6));
    ASSERT_EQ(simplification->Simplification(threshold / 10.0, tree), S_OK);
    // Twice the count, because the second island is a moved and renumbered copy of the first.
    EXPECT_EQ(CountMinima(*mesh), 2 * nbDeep) << threshold;
  }
}

TEST(Persistence, SimplificationRefusesACycle) {
  const std::vector<VRKMathPoint> points{{0, 0, 1}, {1, 0, 2}, {0, 1, 3}};
  const std::vector<std::array<int, 3>> triangles{{1, 2, 3}};
  const auto mesh = VRKIPolyMesh::New(points, triangles);
  VRKPolyFiltrationOperator::Simplices_t simplices;
  VRKPolyFiltrationOperator::CreateInstance(*mesh)->RunFiltration(simplices);
  Tree tree(Tree::AllMerges);
  ASSERT_EQ(VRKPolyPairingOperator::CreateTotalPairingInstance(*mesh, simplices)->Run(tree), S_OK);
  // A tree on three nodes has two edges, so one more is sure to close a cycle. It is entered at
  // both ends to keep the adjacency symmetric.
  tree.m_Nodes[1].m_Adjacent.push_back(2);
  tree.m_Nodes[2].m_Adjacent.push_back(1);
  const auto simplification = VRKPolySimplificationOperator::CreateInstance(*mesh, VRKGetDefaultTolerance());
  EXPECT_EQ(simplification->Simplification(100, tree), E_FAIL);
}

TEST(FlowAtSaddle, LeadsFromEachPassToPitsAndPeaks) {
  const auto mesh = MakeMesh(support::HillyTerrain(40, 10, 100, 3));
  VRKPolyFlowAtSaddleOperImpl flows(*mesh, VRKGetDefaultTolerance());
  ASSERT_EQ(flows.Run(), S_OK);
  ASSERT_FALSE(flows.m_Flows.empty());
  for (const auto& [saddle, list] : flows.m_Flows) {
    // Around an inner pass the ground falls on at least two sides and rises on at least two, which
    // makes four flows. On the border part of that ring is cut off, so fewer are allowed.
    if (!mesh->IsBoundaryVertex(saddle)) {
      EXPECT_GE(list.size(), 4u);
    }
    for (const auto& flow : list) {
      ASSERT_FALSE(flow.m_Path.empty());
      EXPECT_EQ(flow.m_Path.front().m_Start.m_Pos.m_Index, saddle);
      // Compares only the far end of the path with the pass: a descending flow may not end higher,
      // an ascending one not lower.
      const double rise = flow.m_Path.back().m_End.m_Point.z - mesh->GetVertexPosition(saddle).z;
      EXPECT_TRUE(flow.m_Down ? rise <= 0 : rise >= 0);
    }
  }
}

TEST(VertexGradient, FindsTheSteepestLineOfAPlane) {
  const auto mesh =
      MakeMesh(support::Terrain(4, 4, 10, [](double x, double y) { return 0.5 * x + 0.2 * y; }));
  const auto gradients = VRKPolyVertexGradientOperator::CreateInstance(*mesh, VRKGetDefaultTolerance());
  ASSERT_EQ(gradients->Run(), S_OK);
  // Going by (-0.5, -0.2) on the plane changes the height by -(0.5 * 0.5 + 0.2 * 0.2) = -0.29,
  // which gives the third component. The ridge direction is the exact opposite.
  const VRKMathVector downhill = VRKMathVector{-0.5, -0.2, -0.29}.Normalized();
  for (const int v : mesh->GetVertexIterator()) {
    if (mesh->IsBoundaryVertex(v)) continue;
    const auto [valleys, ridges] = gradients->GetGradientsAtVertex(v);
    ASSERT_EQ(valleys.size(), 1u);
    ASSERT_EQ(ridges.size(), 1u);
    EXPECT_LT((valleys[0].m_Direction - downhill).Norm(), 1e-12);
    EXPECT_LT((ridges[0].m_Direction + downhill).Norm(), 1e-12);
  }
  // The grid has 5 by 5 vertices, so 99 does not exist and has to give empty lists.
  EXPECT_TRUE(gradients->GetGradientsAtVertex(99).first.empty());
}

TEST(FlowAtSaddle, AnswersForChosenVertices) {
  const auto mesh = MakeMesh(support::HillyTerrain(40, 10, 100, 3));
  VRKPolyFlowAtSaddleOperImpl all(*mesh, VRKGetDefaultTolerance()), one(*mesh, VRKGetDefaultTolerance());
  ASSERT_EQ(all.Run(), S_OK);
  const auto& [saddle, expected] = *all.m_Flows.begin();
  ASSERT_EQ(one.Run(std::vector{saddle}), S_OK);
  // Checked before the lookup below, which could otherwise add an empty entry for a missing
  // saddle.
  ASSERT_EQ(one.m_Flows.size(), 1u);
  EXPECT_EQ(one.m_Flows[saddle].size(), expected.size());
}

// Real terrain has level ground somewhere: the owner decides what becomes of it.
TEST(FlowAtSaddle, TakesTheDropPathOfItsOwner) {
  const auto mesh = MakeMesh(support::PlateauTerrain(40, 10, 100, 1, 3));
  VRKPolyFlowAtSaddleOperImpl flows(*mesh, VRKGetDefaultTolerance());
  // With its own drop path the operator fails on level ground. The same object must then succeed
  // once it is given one whose slope test is switched off.
  EXPECT_EQ(flows.Run(), E_FAIL);
  VRKPolyDropPathOnTerrainOperatorImpl drop(*mesh, VRKGetDefaultTolerance());
  drop.ChangeSlopeTestStatus(false);
  flows.SetFlowOpe(drop);
  ASSERT_EQ(flows.Run(), S_OK);
  EXPECT_TRUE(flows.IsComputed());
  EXPECT_FALSE(flows.m_Flows.empty());
  // The drop path belongs to the caller, so this setting must be off once the run is over.
  EXPECT_FALSE(drop.m_StartOnBoundary);
}

TEST(FlowAtSaddle, StopsWhenItsObserverAsks) {
  const auto mesh = MakeMesh(support::HillyTerrain(20, 10, 100, 3));
  bool isOver = false;
  // Interrupts at later and later moments until a run finishes undisturbed. The stride grows from
  // 1 to 2 at moment 30 and to 3 at 60, which tests the early moments closely without a run for
  // every late one.
  for (int moment = 0; !isOver; moment += 1 + moment / 30) {
    Interrupter observer(moment);
    VRKPolyFlowAtSaddleOperImpl flows(*mesh, VRKGetDefaultTolerance());
    flows.SetObserver(&observer);
    // An interruption is not an error: the run still returns S_OK, and only IsComputed and the
    // empty result tell it from a finished one.
    ASSERT_EQ(flows.Run(), S_OK);
    isOver = !observer.HasInterrupted();
    ASSERT_EQ(flows.IsComputed(), isOver) << moment;
    ASSERT_EQ(flows.m_Flows.empty(), !isOver) << moment;
    // The same object has to deliver a full result afterwards, so nothing of the broken run may
    // linger.
    flows.SetObserver(nullptr);
    ASSERT_EQ(flows.Run(), S_OK);
    ASSERT_FALSE(flows.m_Flows.empty());
  }
}

TEST(FlowAtSaddle, RefusesKindsThatAreMissing) {
  Interrupter observer(0);
  const auto mesh = MakeMesh(support::HillyTerrain(20, 10, 100, 3));
  const auto interrupted = Kind::CreateInstance2(*mesh), inner = Kind::CreateInstance(*mesh);
  interrupted->SetObserver(&observer);
  VRKPolyFlowAtSaddleOperImpl flows(*mesh, VRKGetDefaultTolerance()), others(*mesh, VRKGetDefaultTolerance());
  // Here the observer stops the operator that supplies the kinds, not the flow operator itself.
  // That still counts as an interruption: S_OK, but nothing computed.
  flows.SetCriticalOpe(*interrupted);
  EXPECT_EQ(flows.Run(std::vector{50}), S_OK);
  EXPECT_FALSE(flows.IsComputed());
  // These kinds serve inner vertices only. Asking for a border vertex is therefore a failure and
  // not an interruption.
  others.SetCriticalOpe(*inner);
  EXPECT_EQ(others.Run(std::vector{50}), S_OK);
  EXPECT_EQ(others.Run(std::vector{1, 2, 3}), E_FAIL);  // on the border
}

}  // namespace
