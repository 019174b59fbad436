// The triangles that a polyline touches are divided so that it runs along their edges.
#include <algorithm>
#include <cmath>

#include "flows_paths/polyline_inserter.h"
#include "polygon/winding_builder.h"

using Inserter = VRKPolyPolylineMeshInserterOperatorImpl;

namespace {

double GetCoordinate(const VRKMathVector2D& p, int axis) {
  return axis == 0 ? p.x : p.y;
}

}  // namespace

// All of them, even after a failure, so that each one is reported.
HRESULT Inserter::ProceedTriangles() {
  // Nodes are stored by edge, so the triangles on both sides of it are entered here, even one that
  // the line never goes through. Without its own division that neighbour would keep one long side
  // against several short ones.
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
  // Pieces along an edge are listed in no divided triangle, so ProceedTriangle does not fill in
  // the nodes that they pass.
  for (PolylinePiece_t& piece : m_Pieces)
    if (piece.triangle == 0) FindNodesOnEdge(piece);
  return status;
}

// Those whose weights lie between those of its ends.
void Inserter::FindNodesOnEdge(PolylinePiece_t& piece) const {
  const PointLocation_t &from = m_Nodes[piece.from].location, &to = m_Nodes[piece.to].location;
  std::pair<int, int> edge = std::minmax(from.first, to.first);
  // An end inside the edge names it completely. The pair from the line above holds only when both
  // ends are vertices.
  for (const PointLocation_t& location : {from, to})
    if (location.kind == PointLocation_t::OnEdge) edge = {location.first, location.second};
  const auto found = m_EdgeNodes.find(edge);
  if (piece.from == piece.to || found == m_EdgeNodes.end()) return;
  // Both ends are measured by the weight of the lower vertex. On edge (4, 9), a piece from vertex
  // 9 to a node of weight 0.75 spans 0 to 0.75 and passes nodes at 0.25 and 0.5 in that order; the
  // opposite piece needs them reversed.
  const auto weightOf = [&](const PointLocation_t& location) {
    if (location.kind == PointLocation_t::OnEdge) return location.weight;
    return location.first == edge.first ? 1.0 : 0.0;
  };
  // The braces make minmax return values. With two plain arguments it would return references to
  // temporaries that are already gone.
  const auto [low, high] = std::minmax({weightOf(from), weightOf(to)});
  for (auto node = found->second.upper_bound(low); node != found->second.end() && node->first < high; ++node)
    piece.between.push_back(node->second);
  if (weightOf(from) > weightOf(to)) std::reverse(piece.between.begin(), piece.between.end());
}

// Corners and nodes on the sides, in the triangle's order.
std::vector<int> Inserter::GetBorder(int triangle) {
  const std::array<int, 3> corners = m_Mesh.GetTriangle(triangle);
  std::vector<int> border;
  for (int k = 0; k < 3; ++k) {
    const int a = corners[k], b = corners[(k + 1) % 3];
    // Only the first corner of a side is added, since the second one opens the next side; so no
    // corner appears twice.
    border.push_back(GetNodeOnVertex(a));
    const auto found = m_EdgeNodes.find(std::minmax(a, b));
    if (found == m_EdgeNodes.end()) continue;
    const std::size_t start = border.size();
    for (const auto& [weight, node] : found->second) border.push_back(node);
    if (a < b) std::reverse(border.begin() + start, border.end());  // heaviest first: nearest to a
  }
  return border;
}

// Turns the border, the inner nodes and the pieces into a planar figure, has it triangulated, and
// keeps the result as triples of nodes. The mesh stays as it is until ReplaceTriangles.
HRESULT Inserter::ProceedTriangle(int triangle, DividedTriangle_t& divided) {
  std::vector<int> nodes = GetBorder(triangle);
  const int nbOnBorder = static_cast<int>(nodes.size());
  nodes.insert(nodes.end(), divided.inner.begin(), divided.inner.end());

  // Measured from a corner, so that points far from the origin stay apart.
  const VRKMathPoint origin = m_Nodes[nodes[0]].position;
  const TriangleView view(m_Mesh.GetTrianglePositions(triangle));
  VRKPolyPolygonWNBuilder2D builder;
  VRKMapOfIntToInt places;
  for (const int node : nodes) {
    const VRKMathVector2D p = view.Project(m_Nodes[node].position - origin);
    places.Insert(node, builder.AddVertex({p.x, p.y}));
  }
  // Relies on the builder numbering its vertices as they are added: border nodes first, at the
  // same places as in nodes.
  for (int i = 0; i < nbOnBorder; ++i) builder.AddBar(i, (i + 1) % nbOnBorder);
  for (const int piece : divided.pieces)
    builder.AddBar(places.Locate(m_Pieces[piece].from), places.Locate(m_Pieces[piece].to), 0);
  if (builder.Run([](int winding) { return winding != 0; }) < 0) return E_FAIL;

  // Where pieces cross.
  for (const auto& [position, from, to, t] : builder.GetNewVertices()) {
    // The height comes from the ends of the bar that is cut, at share t. Appending keeps nodes in
    // step with the builder's numbering, which the triangles below use.
    const VRKMathPoint crossing =
        GetPointBetween(m_Nodes[nodes[from]].position, m_Nodes[nodes[to]].position, t);
    nodes.push_back(AddNode(crossing, {PointLocation_t::InTriangle, triangle}));
  }
  // Euler's formula: with another number of triangles the border would not be that of the neighbours.
  const std::size_t nbInside = nodes.size() - nbOnBorder;
  // A triangle with one node on a side and one inside has 4 border nodes, so it must give 4 + 2 -
  // 2 = 4 parts.
  if (builder.GetTriangles().size() != nbOnBorder + 2 * nbInside - 2) return E_FAIL;
  for (const auto& [a, b, c] : builder.GetTriangles())
    divided.parts.push_back({nodes[a], nodes[b], nodes[c]});

  // A straight piece through the triangle meets its border only at its ends, so just the inner
  // nodes and crossings are searched.
  nodes.erase(nodes.begin(), nodes.begin() + nbOnBorder);
  std::array nodesByAxis{nodes, nodes};
  for (int axis = 0; axis < 2; ++axis)
    std::sort(nodesByAxis[axis].begin(), nodesByAxis[axis].end(), [&](int a, int b) {
      return GetCoordinate(GetPlace(a, view), axis) < GetCoordinate(GetPlace(b, view), axis);
    });
  for (const int piece : divided.pieces) FindNodesBetween(m_Pieces[piece], nodesByAxis, view);
  return S_OK;
}

// The nodes that a piece passes, in its order. They are looked for in the direction in which it is longer.
void Inserter::FindNodesBetween(PolylinePiece_t& piece, const std::array<std::vector<int>, 2>& nodesByAxis,
                                const TriangleView& view) const {
  const VRKMathVector2D from = GetPlace(piece.from, view), way = GetPlace(piece.to, view) - from;
  const double length = way.Norm();
  // The second part grows with the distance from the origin, where coordinates lose digits: length
  // 2 at coordinates adding up to 5e5 gives 2e-10 + 5e-10 = 7e-10.
  const double slack = 1e-10 * length + 1e-15 * (std::abs(from.x) + std::abs(from.y));
  const int axis = std::abs(way.y) > std::abs(way.x);
  const std::vector<int>& nodes = nodesByAxis[axis];
  const auto placeOf = [&](int node) { return GetCoordinate(GetPlace(node, view), axis); };
  const auto [low, high] = std::minmax({placeOf(piece.from), placeOf(piece.to)});
  std::vector<std::pair<double, int>> passed;  // distance from the start
  for (auto i = std::lower_bound(nodes.begin(), nodes.end(), low - slack,
                                 [&](int node, double place) { return placeOf(node) < place; });
       i != nodes.end() && placeOf(*i) <= high + slack; ++i) {
    const VRKMathVector2D p = GetPlace(*i, view) - from;
    // If both ends fall on one place in the view, this is 0 / 0 and the comparisons below reject
    // every node.
    const double along = Dot(way, p) / length;
    if (*i != piece.from && *i != piece.to && along > 0 && along < length &&
        std::abs(Cross(way, p)) <= slack * length)
      passed.emplace_back(along, *i);
  }
  // The search ran upwards along the axis, but the piece may run downwards.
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
    std::vector<int>& stretch = m_VerticesOnPolyline.back();
    // Successive pieces share a node, which is listed once. A vertex that the line comes back to
    // later is listed again.
    if (stretch.empty() || stretch.back() != vertex) stretch.push_back(vertex);
  };
  for (const PolylinePiece_t& piece : m_Pieces) {
    // StartAt puts such a piece at the head of each stretch, so back() in pass has a list to refer
    // to.
    if (piece.from == piece.to) m_VerticesOnPolyline.emplace_back();
    pass(piece.from);
    for (const int node : piece.between) pass(node);
    pass(piece.to);
  }
  for (const auto& [triangle, divided] : m_Divided) {
    m_Mesh.RemoveTriangle(triangle);
    // Neighbours name the same nodes on a common side, so they get the same vertices there and no
    // gap opens.
    for (const auto& [a, b, c] : divided.parts) m_Mesh.AddTriangle(vertexOf(a), vertexOf(b), vertexOf(c));
  }
}
