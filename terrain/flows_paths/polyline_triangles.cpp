// The triangles that a polyline touches are divided so that it runs along their edges.
#include <algorithm>
#include <cmath>

#include "flows_paths/polyline_inserter.h"
#include "polygon/winding_builder.h"

using Inserter = VRKPolyPolylineMeshInserterOperatorImpl;

// All of them, even after a failure, so that each one is reported.
HRESULT Inserter::ProceedTriangles() {
  for (const auto& [edge, nodes] : m_EdgeNodes) {
    VRKRawCollint triangles;
    m_Mesh.GetEdgeTriangles(edge.first, edge.second, triangles);
    for (const int t : triangles) m_Divided[t];
  }
  HRESULT status = S_OK;
  for (auto& [triangle, divided] : m_Divided)
    if (ProceedTriangle(triangle, divided) < 0) {
      m_Run.Print("Run", " : error in ProceedTriangle");
      status = E_FAIL;
    }
  for (PolylinePiece_t& piece : m_Pieces)
    if (piece.triangle == 0) FindNodesBetween(piece, GetNodesOnEdge(piece));
  return status;
}

// Of the edge along which a piece runs, its ends left out.
std::vector<int> Inserter::GetNodesOnEdge(const PolylinePiece_t& piece) const {
  const PointLocation_t &a = m_Nodes[piece.from].location, &b = m_Nodes[piece.to].location;
  std::pair<int, int> edge = std::minmax(a.first, b.first);
  for (const PointLocation_t& location : {a, b})
    if (location.kind == PointLocation_t::OnEdge) edge = {location.first, location.second};
  std::vector<int> nodes;
  if (const auto found = m_EdgeNodes.find(edge); found != m_EdgeNodes.end())
    for (const auto& [weight, node] : found->second) nodes.push_back(node);
  SortByX(nodes);
  return nodes;
}

void Inserter::SortByX(std::vector<int>& nodes) const {
  std::sort(nodes.begin(), nodes.end(),
            [&](int a, int b) { return m_Nodes[a].position.x < m_Nodes[b].position.x; });
}

// Corners and nodes on the sides, in the triangle's order.
std::vector<int> Inserter::GetBorder(int triangle) {
  const std::array<int, 3> corners = m_Mesh.GetTriangle(triangle);
  std::vector<int> border;
  for (int k = 0; k < 3; ++k) {
    const int a = corners[k], b = corners[(k + 1) % 3];
    border.push_back(GetNodeOnVertex(a));
    const auto found = m_EdgeNodes.find(std::minmax(a, b));
    if (found == m_EdgeNodes.end()) continue;
    const std::size_t start = border.size();
    for (const auto& [weight, node] : found->second) border.push_back(node);
    if (a < b) std::reverse(border.begin() + start, border.end());  // heaviest first: nearest to a
  }
  return border;
}

HRESULT Inserter::ProceedTriangle(int triangle, DividedTriangle_t& divided) {
  std::vector<int> nodes = GetBorder(triangle);
  const int nbOnBorder = static_cast<int>(nodes.size());
  nodes.insert(nodes.end(), divided.inner.begin(), divided.inner.end());

  // Measured from a corner, so that points far from the origin stay apart.
  const VRKMathPoint origin = m_Nodes[nodes[0]].position;
  VRKPolyPolygonWNBuilder2D builder;
  VRKMapOfIntToInt places;
  for (const int node : nodes) {
    const VRKMathVector p = m_Nodes[node].position - origin;
    places.Insert(node, builder.AddVertex({p.x, p.y}));
  }
  for (int i = 0; i < nbOnBorder; ++i) builder.AddBar(i, (i + 1) % nbOnBorder);
  for (const int piece : divided.pieces)
    builder.AddBar(places.Locate(m_Pieces[piece].from), places.Locate(m_Pieces[piece].to), 0);
  if (builder.Run([](int winding) { return winding != 0; }) < 0) return E_FAIL;

  // Where pieces cross.
  for (const auto& [position, from, to, t] : builder.GetNewVertices()) {
    const VRKMathPoint crossing = Lerp(m_Nodes[nodes[from]].position, m_Nodes[nodes[to]].position, t);
    nodes.push_back(AddNode(crossing, {PointLocation_t::InTriangle, triangle}));
  }
  // Euler's formula: with another number of triangles the border would not be that of the neighbours.
  const std::size_t nbInside = nodes.size() - nbOnBorder;
  if (builder.GetTriangles().size() != nbOnBorder + 2 * nbInside - 2) return E_FAIL;
  for (const auto& [a, b, c] : builder.GetTriangles())
    divided.parts.push_back({nodes[a], nodes[b], nodes[c]});

  nodes.erase(nodes.begin(), nodes.begin() + nbOnBorder);
  SortByX(nodes);
  for (const int piece : divided.pieces) FindNodesBetween(m_Pieces[piece], nodes);
  return S_OK;
}

// The nodes that a piece passes, in its order.
void Inserter::FindNodesBetween(PolylinePiece_t& piece, const std::vector<int>& nodesByX) const {
  const VRKMathPoint from = m_Nodes[piece.from].position, to = m_Nodes[piece.to].position;
  const VRKMathVector2D way{to.x - from.x, to.y - from.y};
  const double length = way.Norm();
  const double slack = 1e-10 * length + 1e-15 * (std::abs(from.x) + std::abs(from.y));
  const auto first = std::lower_bound(nodesByX.begin(), nodesByX.end(), std::min(from.x, to.x) - slack,
                                      [&](int node, double x) { return m_Nodes[node].position.x < x; });
  std::vector<std::pair<double, int>> passed;  // distance from the start
  for (auto i = first; i != nodesByX.end() && m_Nodes[*i].position.x <= std::max(from.x, to.x) + slack; ++i) {
    const VRKMathVector p = m_Nodes[*i].position - from;
    const double along = Dot(way, VRKMathVector2D{p.x, p.y}) / length;
    if (*i != piece.from && *i != piece.to && along > 0 && along < length &&
        std::abs(Cross(way, VRKMathVector2D{p.x, p.y})) <= slack * length)
      passed.emplace_back(along, *i);
  }
  std::sort(passed.begin(), passed.end());
  for (const auto& [along, node] : passed) piece.between.push_back(node);
}

// New vertices are numbered in the order in which the polyline passes them.
void Inserter::ReplaceTriangles() {
  const auto vertexOf = [&](int node) {
    int& vertex = m_Nodes[node].vertex;
    if (vertex == 0) vertex = m_Mesh.AddVertex(m_Nodes[node].position);
    return vertex;
  };
  const auto pass = [&](int node) {
    const int vertex = vertexOf(node);
    if (m_VerticesOnPolyline.empty() || m_VerticesOnPolyline.back() != vertex)
      m_VerticesOnPolyline.push_back(vertex);
  };
  pass(m_Pieces.empty() ? m_Current : m_Pieces.front().from);
  for (const PolylinePiece_t& piece : m_Pieces) {
    for (const int node : piece.between) pass(node);
    pass(piece.to);
  }
  for (const auto& [triangle, divided] : m_Divided) {
    m_Mesh.RemoveTriangle(triangle);
    for (const auto& [a, b, c] : divided.parts) m_Mesh.AddTriangle(vertexOf(a), vertexOf(b), vertexOf(c));
  }
}
