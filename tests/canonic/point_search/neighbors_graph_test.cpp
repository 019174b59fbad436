/*
 * Builds neighbour graphs row by row and compares whole rows before and after the operations that
 * rearrange them in place. All rows of a graph share one fixed capacity, and exceeding it is a
 * fatal error. The reduction to mutual neighbours is checked by hand on three vertices, then on
 * 500 vertices with random edges against a set filled alongside the graph.
 */
#include "VRKPolyNeighborsGraph.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <random>
#include <set>
#include <stdexcept>
#include <string>
#include <utility>

#include "system/error.h"

namespace {

VRKPolyNeighborsGraph MakeGraph(int capacity, const std::vector<std::vector<int>>& rows) {
  VRKPolyNeighborsGraph graph;
  graph.Init(static_cast<int>(rows.size()), capacity);
  for (std::size_t i = 0; i < rows.size(); ++i) graph.SetNeighbors(static_cast<int>(i), rows[i]);
  return graph;
}

std::vector<std::vector<int>> GetRows(const VRKPolyNeighborsGraph& graph) {
  std::vector<std::vector<int>> rows;
  for (int i = 0; i < graph.NbOfVertices(); ++i) {
    const auto row = graph.GetNeighbors(i);
    rows.emplace_back(row.begin(), row.end());
  }
  return rows;
}

using Rows = std::vector<std::vector<int>>;

TEST(NeighborsGraph, FindsRepeatsAndSortsRows) {
  VRKPolyNeighborsGraph repeated = MakeGraph(5, {{2, 0, 2}, {1}});
  // The check sorts the rows as a side effect, also when it finds a repeat.
  EXPECT_FALSE(repeated.IsIrredundant());
  EXPECT_EQ(GetRows(repeated), (Rows{{0, 2, 2}, {1}}));

  VRKPolyNeighborsGraph distinct = MakeGraph(5, {{2, 0, 1}, {1, 0}});
  EXPECT_TRUE(distinct.IsIrredundant());
  EXPECT_EQ(GetRows(distinct), (Rows{{0, 1, 2}, {0, 1}}));

  distinct.Init(3, 4);
  EXPECT_EQ(GetRows(distinct), Rows(3));
}

TEST(NeighborsGraphThreads, KeepMutualNeighborsIsTheSymmetricIntersection) {
  // Vertex 0 lists 2 but 2 does not list 0, and 2 lists 1 but 1 does not list 2, so only 0-1 and
  // the loop 0-0 stay.
  VRKPolyNeighborsGraph small = MakeGraph(5, {{1, 2, 0}, {0}, {1}});
  small.KeepMutualNeighbors();
  EXPECT_EQ(GetRows(small), (Rows{{1, 0}, {0}, {}}));
  for (const auto& [vertex, count] : {std::pair{0, 3}, {1, 1}, {2, 1}})
    EXPECT_EQ(std::ssize(small.GetFormerNeighbors(vertex)), count);
  // The former row still has its three entries, with the dropped one behind the two kept.
  EXPECT_EQ(small.GetFormerNeighbors(0)[2], 2);

  constexpr int kVertices = 500, kCapacity = 12;
  std::mt19937 random(3);
  VRKPolyNeighborsGraph graph;
  graph.Init(kVertices, kCapacity);
  std::set<std::pair<int, int>> edges;
  for (int i = 0; i < kVertices; ++i)
    for (int k = 0; k < kCapacity; ++k) {
      const int j = std::clamp(i + static_cast<int>(random() % 21) - 10, 0, kVertices - 1);
      // Twelve attempts for each vertex, less the repeats, cannot exceed the capacity of 12.
      if (edges.emplace(i, j).second) graph.AddNeighbor(i, j);
    }
  graph.KeepMutualNeighbors();

  std::set<std::pair<int, int>> kept;
  for (int i = 0; i < kVertices; ++i)
    for (const int j : graph.GetNeighbors(i)) EXPECT_TRUE(kept.emplace(i, j).second);
  // The reversed edge is looked up in a copy taken before the first removal, so no lookup touches
  // the set being changed.
  std::erase_if(edges, [all = edges](const auto& edge) { return !all.contains({edge.second, edge.first}); });
  EXPECT_EQ(kept, edges);
}

TEST(NeighborsGraph, RefusesMoreNeighborsThanARowHolds) {
  const VRKFatalHandler former = VRKSetFatalHandler([](const char* text, const char* file, int) {
    throw std::runtime_error(std::string(file) + ":" + text);
  });
  VRKPolyNeighborsGraph graph = MakeGraph(2, {{0, 1}, {}});
  const auto messageOf = [](const auto& call) -> std::string {
    try {
      call();
    } catch (const std::runtime_error& error) {
      return error.what();
    }
    return {};
  };
  EXPECT_EQ(messageOf([&] {
              graph.SetNeighbors(1, std::vector{0, 1, 2});
            }),
            "VRKPolyNeighborsGraph:AssertionFailed:iNbNeighbors <= _Graph->_MaxSizeOfNeighborhood");
  EXPECT_EQ(messageOf([&] { graph.AddNeighbor(0, 2); }),
            "VRKPolyNeighborsGraph:AssertionFailed:*_Size < _Graph->_MaxSizeOfNeighborhood");
  VRKSetFatalHandler(former);
  // Both refusals must come before anything is written, so the rows are as they were.
  EXPECT_EQ(GetRows(graph), (Rows{{0, 1}, {}}));
}

}  // namespace
