#include "flows_paths/valley_graph.h"

#include <algorithm>
#include <atomic>
#include <numeric>

#include "VRKPolyRingOperator.h"
#include "system/parallel.h"

int ValleyGraph::AddNode(const PathPoint& point) {
  m_Graph.m_EdgeGraph.m_Nodes.push_back({{}, {}, point});
  return static_cast<int>(m_Graph.m_EdgeGraph.m_Nodes.size()) - 1;
}

int ValleyGraph::AddEdge(int from, int to, double flow) {
  auto& [nodes, edges] = m_Graph.m_EdgeGraph;
  const int edge = static_cast<int>(edges.size());
  edges.push_back({flow, 0, from, to});
  nodes[from].m_Out.push_back(edge);
  nodes[to].m_In.push_back(edge);
  return edge;
}

void ValleyGraph::AddValleys(const VRKPolyRidgeValleyOperator& edges) {
  std::vector<int> nodeOf(static_cast<std::size_t>(m_Mesh.GetMaxVertexIndex()) + 1, -1);
  const auto findNode = [&](int vertex) {
    if (nodeOf[vertex] < 0)
      nodeOf[vertex] = AddNode({m_Mesh.GetVertexPosition(vertex), PointPos::AtVertex(vertex)});
    return nodeOf[vertex];
  };
  for (const int t : m_Mesh.GetTriangleIterator()) {
    const std::array<int, 3> corners = m_Mesh.GetTriangle(t), neighbours = m_Mesh.GetTriangleNeighbors(t);
    for (int k = 0; k < 3; ++k) {
      const int a = corners[k], b = corners[(k + 1) % 3];
      if (a > b || !edges.IsValleyEdge({a, b})) continue;
      const double flow = m_Graph.m_TriangleNodes[t].m_CumulatedCoeff +
                          m_Graph.m_TriangleNodes[neighbours[k]].m_CumulatedCoeff;
      const int atA = findNode(a), atB = findNode(b);
      const bool isLower =
          VRKPolyRingOperator::LocalCmpPoint(m_Mesh.GetVertexPosition(a), m_Mesh.GetVertexPosition(b));
      AddEdge(isLower ? atB : atA, isLower ? atA : atB, flow);
      m_Graph.m_ValleyEdgeFlows[{a, b}] = flow;
    }
  }
}

void ValleyGraph::PropagateFlows(int mode) {
  auto& [nodes, edges] = m_Graph.m_EdgeGraph;
  std::vector<int> downhill(nodes.size());
  std::iota(downhill.begin(), downhill.end(), 0);
  std::stable_sort(downhill.begin(), downhill.end(), [&](int a, int b) {
    return VRKPolyRingOperator::LocalCmpPoint(nodes[b].m_Point.m_Point, nodes[a].m_Point.m_Point);
  });
  for (auto& edge : edges) edge.m_CumulatedFlow = edge.m_Flow;
  for (const int n : downhill) {
    const auto& node = nodes[n];
    if (node.m_Out.empty()) continue;
    double inflow = 0;
    for (const int edge : node.m_In) inflow += edges[edge].m_CumulatedFlow;
    const auto slope = [&](int edge) {
      return (nodes[edges[edge].m_To].m_Point.m_Point - node.m_Point.m_Point).Normalized().z;
    };
    const int steepest = *std::min_element(node.m_Out.begin(), node.m_Out.end(),
                                           [&](int a, int b) { return slope(a) < slope(b); });
    if (mode == 0) edges[steepest].m_CumulatedFlow += inflow;
    if (mode != 1) continue;
    const double largest = slope(steepest);
    for (const int edge : node.m_Out)
      edges[edge].m_CumulatedFlow +=
          largest == 0 ? inflow / static_cast<double>(node.m_Out.size()) : slope(edge) / largest * inflow;
  }
}

std::vector<ValleyGraph::Outlet_t> ValleyGraph::FindOutlets() const {
  std::vector<Outlet_t> outlets;
  for (const auto& node : m_Graph.m_EdgeGraph.m_Nodes) {
    if (!node.m_Out.empty()) continue;
    double flow = 0;
    for (const int edge : node.m_In) flow += m_Graph.m_EdgeGraph.m_Edges[edge].m_CumulatedFlow;
    outlets.push_back({node.m_Point.m_Pos.m_Index, flow});
  }
  return outlets;
}

int ValleyGraph::FindOrAddNode(const PathPoint& point) {
  const std::array<double, 2> place{point.m_Point.x, point.m_Point.y};
  if (const int* node = m_NodesByPlace.Find(place)) return *node;
  const int node = AddNode(point);
  m_NodesByPlace.Insert(place, node);
  return node;
}

int ValleyGraph::FindOrAddEdge(int from, int to) {
  const auto& [nodes, edges] = m_Graph.m_EdgeGraph;
  for (const int edge : nodes[from].m_Out)
    if (edges[edge].m_To == to) return edge;
  return AddEdge(from, to, 0);
}

void ValleyGraph::AddPath(const Path_t& path, double flow) {
  if (path.empty()) return;
  int from = FindOrAddNode(path.front().m_Start);
  for (const PathElem& step : path) {
    const int to = FindOrAddNode(step.m_End);
    m_Graph.m_EdgeGraph.m_Edges[FindOrAddEdge(from, to)].m_CumulatedFlow += flow;
    from = to;
  }
}

HRESULT ValleyGraph::AddOutletPaths(const std::vector<Outlet_t>& outlets,
                                    const std::function<HRESULT(int vertex, Path_t& path)>& trace,
                                    const std::function<void(Path_t&& path)>& keep) {
  const auto& nodes = m_Graph.m_EdgeGraph.m_Nodes;
  for (int n = 0; n < static_cast<int>(nodes.size()); ++n)
    if (!m_NodesByPlace.Insert({nodes[n].m_Point.m_Point.x, nodes[n].m_Point.m_Point.y}, n)) return E_FAIL;

  constexpr int kAtOnce = 1000;  // ways that stand in memory
  const int end = static_cast<int>(outlets.size());
  for (int first = 0; first < end; first += kAtOnce) {
    std::vector<Path_t> paths(static_cast<std::size_t>(std::min(kAtOnce, end - first)));
    std::atomic<bool> hasFailed{false};
    VRKParallelFor(0, static_cast<int>(paths.size()), [&](int i) {
      if (trace(outlets[first + i].m_Vertex, paths[i]) < 0) hasFailed = true;
    });
    if (hasFailed) return E_FAIL;
    for (std::size_t i = 0; i < paths.size(); ++i) {
      AddPath(paths[i], outlets[static_cast<std::size_t>(first) + i].m_Flow);
      keep(std::move(paths[i]));
    }
  }
  return S_OK;
}
