/*
 * Builds a graph of the valley edges of a terrain, sums the water down it, and leads its dead ends
 * on by traced ways. The calls build on one another: AddValleys makes nodes and edges,
 * PropagateFlows fills the cumulated flows, FindOutlets reads them, and AddOutletPaths adds the
 * ways, after which a traced outlet may no longer be a dead end. Nodes and edges refer to one
 * another by index, so their lists may grow. While ways are added, one table by vertex and one by
 * place find the nodes that exist, and m_WaysOn keeps the first edge that a way took out of each
 * node.
 */
#include "flows_paths/valley_graph.h"

#include <algorithm>
#include <numeric>

#include "VRKPolyRingOperator.h"
#include "blocks/drop_path.h"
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
  // Room for the ways over smooth slopes too; what is not used costs no memory, moving a long list does.
  const auto expected = 2 * static_cast<std::size_t>(m_Mesh.GetNbVertices());
  m_Graph.m_EdgeGraph.m_Nodes.reserve(expected);
  m_Graph.m_EdgeGraph.m_Edges.reserve(expected);
  m_NodeOfVertex.assign(static_cast<std::size_t>(m_Mesh.GetMaxVertexIndex()) + 1, -1);
  const auto findNode = [&](int vertex) {
    int& node = m_NodeOfVertex[vertex];
    if (node < 0) node = AddNode({m_Mesh.GetVertexPosition(vertex), PointPos::AtVertex(vertex)});
    return node;
  };
  for (const int t : m_Mesh.GetTriangleIterator()) {
    const std::array<int, 3> corners = m_Mesh.GetTriangle(t), neighbours = m_Mesh.GetTriangleNeighbors(t);
    for (int k = 0; k < 3; ++k) {
      const int a = corners[k], b = corners[(k + 1) % 3];
      // An inner edge comes up from both its triangles, in opposite directions; taking it only
      // where a < b counts it once. With cumulated coefficients 3 and 2 on its two sides its flow
      // is 5.
      if (a > b || !edges.IsValleyEdge({a, b})) continue;
      const double flow = m_Graph.m_TriangleNodes[t].m_CumulatedCoeff +
                          m_Graph.m_TriangleNodes[neighbours[k]].m_CumulatedCoeff;
      const int atA = findNode(a), atB = findNode(b);
      const bool isLower =
          VRKPolyRingOperator::LocalCmpPoint(m_Mesh.GetVertexPosition(a), m_Mesh.GetVertexPosition(b));
      // Runs from the higher end to the lower by the same comparison that PropagateFlows sorts
      // with. If the two differed, a node could pass its inflow on before all of it had arrived.
      AddEdge(isLower ? atB : atA, isLower ? atA : atB, flow);
      m_Graph.m_ValleyEdgeFlows[{a, b}] = flow;
    }
  }
}

// Mode 0 sends all the inflow of a node down its steepest edge, mode 1 weighs the outgoing edges
// by slope, and with another value the edges keep just their own flow. The sums start afresh from
// those own flows, so a second call does not add to the first.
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
    const auto endOf = [&](int edge) { return nodes[edges[edge].m_To].m_Point.m_Point; };
    // Negative downhill, so the smallest value is the steepest: −0.5 wins over −0.2.
    const auto slope = [&](int edge) { return (endOf(edge) - node.m_Point.m_Point).Normalized().z; };
    // Of equally steep ones that to the lowest place.
    const int steepest = *std::min_element(node.m_Out.begin(), node.m_Out.end(), [&](int a, int b) {
      const double slopeA = slope(a), slopeB = slope(b);
      return slopeA != slopeB ? slopeA < slopeB : VRKPolyRingOperator::LocalCmpPoint(endOf(a), endOf(b));
    });
    if (mode == 0) edges[steepest].m_CumulatedFlow += inflow;
    if (mode != 1) continue;
    const double largest = slope(steepest);
    // Where even the steepest edge is level, dividing by its slope would fail, so the shares are
    // equal: an inflow of 6 over three edges gives 2 each.
    for (const int edge : node.m_Out)
      edges[edge].m_CumulatedFlow +=
          largest == 0 ? inflow / static_cast<double>(node.m_Out.size()) : slope(edge) / largest * inflow;
  }
}

std::vector<ValleyGraph::Outlet_t> ValleyGraph::FindOutlets() const {
  const auto& [nodes, edges] = m_Graph.m_EdgeGraph;
  std::vector<Outlet_t> outlets;
  for (int n = 0; n < static_cast<int>(nodes.size()); ++n) {
    if (!nodes[n].m_Out.empty()) continue;
    double flow = 0;
    for (const int edge : nodes[n].m_In) flow += edges[edge].m_CumulatedFlow;
    outlets.push_back({n, nodes[n].m_Point.m_Pos.m_Index, flow});
  }
  return outlets;
}

// The vertex of the terrain where a point of a way stands; 0 elsewhere, and on a vertex that another mesh has
// besides.
int ValleyGraph::GetVertex(const PathPoint& point) const {
  const int vertex = point.m_Pos.m_Kind == PointPos::OnVertex ? point.m_Pos.m_Index : 0;
  const VRKMathPoint p = m_Mesh.GetVertexPosition(vertex);
  return m_Mesh.IsValidVertex(vertex) && p.x == point.m_Point.x && p.y == point.m_Point.y ? vertex : 0;
}

// −1 = none. Ways may lie on a tilted copy of the terrain, so that their heights say nothing. Where vertices
// stand above one another, as on a wall, each has a node of its own.
int ValleyGraph::FindNode(const PathPoint& point) const {
  const int vertex = GetVertex(point);
  if (vertex != 0 && m_NodeOfVertex[vertex] >= 0) return m_NodeOfVertex[vertex];
  const int* node = m_NodesByPlace.Find({point.m_Point.x, point.m_Point.y});
  if (!node) return -1;
  // The point's own vertex has no node yet, and the node found here belongs to another vertex at
  // the same place. Reporting none makes FindOrAddNode create a separate one.
  return vertex != 0 && GetVertex(m_Graph.m_EdgeGraph.m_Nodes[*node].m_Point) != 0 ? -1 : *node;
}

int ValleyGraph::FindOrAddNode(const PathPoint& point) {
  if (const int node = FindNode(point); node >= 0) return node;
  const int node = AddNode(point);
  m_NodesByPlace.Insert({point.m_Point.x, point.m_Point.y}, node);
  if (const int vertex = GetVertex(point)) m_NodeOfVertex[vertex] = node;
  return node;
}

int ValleyGraph::FindOrAddEdge(int from, int to) {
  const auto& [nodes, edges] = m_Graph.m_EdgeGraph;
  for (const int edge : nodes[from].m_Out)
    if (edges[edge].m_To == to) return edge;
  // It has no flow of its own, only what AddPath lets run through it.
  return AddEdge(from, to, 0);
}

bool ValleyGraph::IsPassed(int vertex) const {
  const int node = FindNode({m_Mesh.GetVertexPosition(vertex), PointPos::AtVertex(vertex)});
  // m_WaysOn grows in AddPath alone and may be shorter than the list of nodes. The last node of a
  // way does not count as passed unless some way leads on from it.
  return node >= 0 && node < static_cast<int>(m_WaysOn.size()) && m_WaysOn[node].m_Edge >= 0;
}

void ValleyGraph::AddPath(const Outlet_t& outlet, const Path_t& path, bool hasJoined) {
  auto& [nodes, edges] = m_Graph.m_EdgeGraph;
  const auto start = static_cast<std::ptrdiff_t>(m_Uphill.size());
  int from = outlet.m_Node;
  for (const PathElem& step : path) {
    const int to = FindOrAddNode(step.m_End);
    if (to == from) continue;  // straight down a wall
    const int edge = FindOrAddEdge(from, to);
    edges[edge].m_CumulatedFlow += outlet.m_Flow;
    m_WaysOn.resize(nodes.size());
    // Only the first way on is kept: a node so enters m_Uphill once, and joined water has a single
    // course to follow.
    if (m_WaysOn[from].m_Edge < 0) {
      m_WaysOn[from].m_Edge = edge;
      m_Uphill.push_back(from);
    }
    from = to;
  }
  // Each way is stored from its lower end up. A way over A, B, C gives C, B, A; a later one over D
  // and E that joins at B makes the list C, B, A, E, D.
  std::reverse(m_Uphill.begin() + start, m_Uphill.end());
  // The steps above carry the flow as far as the meeting point; the rest of the course gets it in
  // LeadJoinedFlowsOn.
  if (hasJoined) m_WaysOn[from].m_JoinedFlow += outlet.m_Flow;
}

// Read backwards, the list gives later ways before the earlier ones they joined, and each from its
// top down: D, E, A, B, C in the example of AddPath. So all that joins at B has arrived before B
// passes it on. The joined flows are not cleared, and a second call would add them again.
void ValleyGraph::LeadJoinedFlowsOn() {
  auto& edges = m_Graph.m_EdgeGraph.m_Edges;
  for (auto node = m_Uphill.rbegin(); node != m_Uphill.rend(); ++node) {
    const auto [edge, flow] = m_WaysOn[*node];
    edges[edge].m_CumulatedFlow += flow;
    m_WaysOn[edges[edge].m_To].m_JoinedFlow += flow;
  }
}

// Ways that ran to their ends would pass the foot of a long slope as often as there are valleys on it. So
// each ends where it meets one that stands in the graph.
HRESULT ValleyGraph::AddOutletPaths(const std::vector<Outlet_t>& outlets, const Trace_t& trace,
                                    const std::function<void(Path_t&& path)>& keep) {
  const auto& nodes = m_Graph.m_EdgeGraph.m_Nodes;
  for (int n = 0; n < static_cast<int>(nodes.size()); ++n)
    m_NodesByPlace.Insert({nodes[n].m_Point.m_Point.x, nodes[n].m_Point.m_Point.y}, n);

  constexpr int kAtOnce = 1000;  // ways that stand in memory
  const std::function<bool(int)> isPassed = [&](int vertex) { return IsPassed(vertex); };
  const int end = static_cast<int>(outlets.size());
  // The ways of one batch are traced in parallel while the graph stands still, and added one by
  // one afterwards. They can therefore stop only at ways of earlier batches; where two of the same
  // batch meet, both flows are added along the shared edges. 2500 outlets make batches of 1000,
  // 1000 and 500.
  for (int first = 0; first < end; first += kAtOnce) {
    std::vector<Path_t> paths(static_cast<std::size_t>(std::min(kAtOnce, end - first)));
    std::vector<HRESULT> results(paths.size());
    VRKParallelFor(0, static_cast<int>(paths.size()),
                   [&](int i) { results[i] = trace(outlets[first + i].m_Vertex, isPassed, paths[i]); });
    for (std::size_t i = 0; i < paths.size(); ++i) {
      // Ways added before the failure stay in the graph and have been handed to keep, but joined
      // flows have not been led on, so the caller has to drop the graph.
      if (results[i] < 0) return E_FAIL;
      AddPath(outlets[static_cast<std::size_t>(first) + i], paths[i],
              results[i] == VRKPolyDropPathOnTerrainOperatorImpl::kHasJoined);
      // Comes after AddPath, which still reads the path that is moved away here.
      keep(std::move(paths[i]));
    }
  }
  LeadJoinedFlowsOn();
  return S_OK;
}
