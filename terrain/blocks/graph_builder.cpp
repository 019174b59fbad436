/*
 * Turns loose pieces into a graph of vertices, elements, nodes, arcs and loops. Add merges equal
 * positions and repeated pieces while it records which elements meet at each vertex. Build then
 * numbers the nodes and follows the chains between them, so that every element ends up in one arc
 * or one loop. It moves the graph out, so a builder serves once.
 */
#include "blocks/graph_builder.h"

#include <algorithm>

int RidgeValleyGraphBuilder::GetVertex(const VRKMathPoint& p, int meshVertex, int kind) {
  if (m_Last >= 0 && m_Graph.m_Vertices[m_Last].m_Position == p) return m_Last;
  // A known position keeps the mesh vertex and kind it was first given.
  if (const int* found = m_VertexAt.Find(Key(p))) return m_Last = *found;
  m_Last = static_cast<int>(m_Graph.m_Vertices.size());
  m_VertexAt.Insert(Key(p), m_Last);
  m_Graph.m_Vertices.push_back({meshVertex, p, kind, -1, {}});
  return m_Last;
}

bool RidgeValleyGraphBuilder::Add(const VRKMathPoint& a, int meshVertexA, const VRKMathPoint& b,
                                  int meshVertexB, int kind, int type) {
  if (a == b) return false;
  // The braces evaluate a before b, which leaves m_Last at b for the next piece. Sorting makes 7
  // to 3 and 3 to 7 the same element.
  const auto [low, high] = std::minmax({GetVertex(a, meshVertexA, kind), GetVertex(b, meshVertexB, kind)});
  if (const int* found = m_ElementBetween.Find({low, high})) {
    ++m_Graph.m_Elements[*found].m_Types[type];
    return true;
  }
  const int next = static_cast<int>(m_Graph.m_Elements.size());
  m_ElementBetween.Insert({low, high}, next);
  m_Graph.m_Elements.push_back({{low, high}});
  m_Graph.m_Elements[next].m_Types[type] = 1;
  m_Graph.m_Vertices[low].m_Elements.push_back(next);
  m_Graph.m_Vertices[high].m_Elements.push_back(next);
  return true;
}

// Two elements with equal type counts merely pass through. A piece added twice beside one added
// once makes a node, as the counts differ.
bool RidgeValleyGraphBuilder::IsNode(int vertex) const {
  const std::vector<int>& elements = m_Graph.m_Vertices[vertex].m_Elements;
  return elements.size() != 2 ||
         m_Graph.m_Elements[elements[0]].m_Types != m_Graph.m_Elements[elements[1]].m_Types;
}

VRKPolyRidgeValleyGraph RidgeValleyGraphBuilder::Build() && {
  for (std::size_t v = 0; v < m_Graph.m_Vertices.size(); ++v) {
    if (!IsNode(static_cast<int>(v))) continue;
    m_Graph.m_Vertices[v].m_Node = static_cast<int>(m_Graph.m_Nodes.size());
    m_Graph.m_Nodes.push_back({static_cast<int>(v), {}});
  }
  // All nodes must be numbered by now, because walks stop only at them or at a taken element.
  std::vector<bool> isTaken(m_Graph.m_Elements.size());
  for (std::size_t e = 0; e < isTaken.size(); ++e)
    if (!isTaken[e]) FollowChain(static_cast<int>(e), isTaken);
  return std::move(m_Graph);
}

// Goes from an element both ways until a node is met, or the chain closes.
void RidgeValleyGraphBuilder::FollowChain(int element, std::vector<bool>& isTaken) {
  VRKPolyRidgeValleyGraph::Arc_t arc;
  arc.m_Types = m_Graph.m_Elements[element].m_Types;
  isTaken[element] = true;
  const auto walk = [&](int vertex, std::vector<int>& chain) {
    int last = element;
    while (m_Graph.m_Vertices[vertex].m_Node < 0) {
      const std::vector<int>& here = m_Graph.m_Vertices[vertex].m_Elements;
      // A vertex that is no node has exactly two elements, so the way on is the one not come from.
      last = here[0] == last ? here[1] : here[0];
      if (isTaken[last]) return -1;  // closed
      isTaken[last] = true;
      chain.push_back(last);
      const std::array<int, 2> ends = m_Graph.m_Elements[last].m_Ends;
      vertex = ends[0] == vertex ? ends[1] : ends[0];
    }
    return m_Graph.m_Vertices[vertex].m_Node;
  };

  std::vector<int> after;
  const std::array<int, 2> ends = m_Graph.m_Elements[element].m_Ends;
  arc.m_Ends[0] = walk(ends[0], arc.m_Elements);
  // The walk gathers outwards from the start. In a chain 9, 6, 2, 8 begun at 2 it finds 6, 9;
  // reversed, they lead up to 2, and 8 follows.
  std::reverse(arc.m_Elements.begin(), arc.m_Elements.end());
  arc.m_Elements.push_back(element);
  if (arc.m_Ends[0] < 0) {
    m_Graph.m_Loops.push_back(std::move(arc));
    return;
  }
  arc.m_Ends[1] = walk(ends[1], after);
  arc.m_Elements.insert(arc.m_Elements.end(), after.begin(), after.end());
  // The arc's number is the size before it is appended. An arc that returns to its node is listed
  // there twice.
  for (const int node : arc.m_Ends)
    m_Graph.m_Nodes[node].m_Arcs.push_back(static_cast<int>(m_Graph.m_Arcs.size()));
  m_Graph.m_Arcs.push_back(std::move(arc));
}
