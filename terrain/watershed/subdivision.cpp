/*
 * Keeps the books of the cutting: it collects points and path steps, numbers the new vertices
 * before they exist, and finds the mesh edges that lie on paths. The steps are stored as nodes,
 * and a new node is a place in m_Points, which MakePolygon fixes by sorting; a point added later
 * would make stored nodes wrong. Triangulate fills in the vertex of each node it uses, and until
 * then a new node leads to vertex 0, which the queries treat as a failure. Points are found again
 * by their exact position on an edge.
 */
#include "watershed/subdivision.h"

#include <algorithm>
#include <cmath>
#include <tuple>

using Subdivision = VRKPolyConvexComplexSubdivision;

namespace {

// An edge position named the same way from both of its triangles.
std::pair<std::pair<int, int>, double> GetEdgeKey(const PointPos& position) {
  // The parameter is the weight of the first vertex, so it turns round with the edge: 0.25 on the
  // edge from 9 to 4 becomes 0.75 on {4, 9}.
  const int i = position.m_VertexI, j = position.m_VertexJ;
  return i < j ? std::pair{std::pair{i, j}, position.m_Param}
               : std::pair{std::pair{j, i}, 1 - position.m_Param};
}

}  // namespace

HRESULT Subdivision::AddPointOnEdge(const PathPoint& point) {
  // A new vertex must lie on a side to get a place in a polygon's border, so a point inside a
  // triangle is refused. One on a vertex needs nothing new and passes.
  if (point.m_Pos.m_Kind == PointPos::InTriangle)
    return m_Messages.Fail(4, "AddPointOnEdge", " : point in triangle interior");
  if (point.m_Pos.m_Kind != PointPos::OnEdge) return S_OK;
  const auto [edge, param] = GetEdgeKey(point.m_Pos);
  m_Points.push_back({edge, param, point.m_Point});
  return S_OK;
}

// Puts the points in order along their edges, each once, and finds the triangles that they cut.
HRESULT Subdivision::MakePolygon() {
  const VRKPolyWatershedTimer timer("VRKPolyWatershedSegmentationOperatorImpl::MakePolygons");
  m_Run.Begin("MakePolygons");
  // Taken before Triangulate adds vertices: it is the boundary between old and new node numbers.
  m_NbOldVertices = m_Mesh.GetMaxVertexIndex();
  // The weight of the first vertex falls on the way to the second, so its negative sorts from
  // first to second: 0.75 comes before 0.25.
  const auto key = [](const InsertedVertex_t& p) { return std::tuple(p.m_Edge, -p.m_Param); };
  std::sort(m_Points.begin(), m_Points.end(),
            [&](const InsertedVertex_t& a, const InsertedVertex_t& b) { return key(a) < key(b); });
  // Places shift here for the last time, so nodes may be asked for only afterwards.
  m_Points.erase(
      std::unique(m_Points.begin(), m_Points.end(),
                  [&](const InsertedVertex_t& a, const InsertedVertex_t& b) { return key(a) == key(b); }),
      m_Points.end());

  VRKRawCollint around;
  const int n = static_cast<int>(m_Points.size());
  for (int i = 0; i < n;) {
    const std::pair<int, int> edge = m_Points[i].m_Edge;
    const int start = i;
    while (i < n && m_Points[i].m_Edge == edge) ++i;
    // The run is half open: three points at places 0 to 2 are stored as {0, 3}.
    m_PointsOfEdge.Insert(edge, {start, i});
    m_Mesh.GetEdgeTriangles(edge.first, edge.second, around);
    m_Triangles.insert(m_Triangles.end(), around.begin(), around.end());
    if (m_Run.IsInterrupted()) return S_OK;
    m_Run.Progress(static_cast<double>(start) / n);
  }
  // A triangle with points on several sides was added once for each. The increasing order also
  // serves the binary search in AddEdgeInTriangle and keeps m_Exchanged sorted. An interruption
  // leaves before this, and RunSteps then goes no further.
  std::sort(m_Triangles.begin(), m_Triangles.end());
  m_Triangles.erase(std::unique(m_Triangles.begin(), m_Triangles.end()), m_Triangles.end());
  timer.Stop();
  return S_OK;
}

Subdivision::Node Subdivision::GetNode(const PathPoint& point) const {
  if (point.m_Pos.m_Kind == PointPos::OnVertex) return point.m_Pos.m_Index;
  if (point.m_Pos.m_Kind != PointPos::OnEdge) return kNoNode;
  const auto [edge, param] = GetEdgeKey(point.m_Pos);
  const Run_t run = m_PointsOfEdge.Locate(edge);
  // With 100 old vertices the point at place 3 is node 104, and GetVertexOfNode goes back by 104 -
  // 100 - 1 = 3. The parameter must match exactly.
  for (int i = run.start; i < run.end; ++i)
    if (m_Points[i].m_Param == param) return m_NbOldVertices + 1 + i;
  return kNoNode;
}

HRESULT Subdivision::GetVertexInd(const PathPoint& point, int& vertex) const {
  const Node node = GetNode(point);
  // Covers both a point that was not inserted and one that has no vertex yet. The caller's
  // variable is left unchanged on failure.
  const int found = node == kNoNode ? 0 : GetVertexOfNode(node);
  if (found == 0) {
    m_Messages.ReportError(kNoKind);
    return E_FAIL;
  }
  vertex = found;
  return S_OK;
}

int Subdivision::GetExchangedEnd(int triangle, const PathPoint& from) const {
  // The search needs m_Exchanged sorted by triangle. It is, because Triangulate appends to it
  // while it goes through the triangles in increasing order.
  for (const Chord& chord : std::ranges::equal_range(m_Exchanged, triangle, {}, &Chord::triangle))
    if (chord.from == GetNode(from)) return GetVertexOfNode(chord.to);
  return 0;
}

HRESULT Subdivision::AppendVerticesOnEdge(const PathPoint& from, const PathPoint& to,
                                          const std::pair<int, int>& edge, std::vector<int>& vertices) const {
  std::vector<Node> nodes = GetNodesOnEdge(edge);
  auto start = std::find(nodes.begin(), nodes.end(), GetNode(from)),
       end = std::find(nodes.begin(), nodes.end(), GetNode(to));
  if (start == nodes.end() || end == nodes.end()) {
    m_Messages.ReportError(kNoKind);
    return E_FAIL;
  }
  // Works both ways along the edge: with the nodes 4, 101, 102, 9, going from 102 to 4 appends the
  // vertices of 102 and 101. Since the end is left out, steps can be strung together without
  // repeating a vertex; equal ends append nothing.
  const int direction = start <= end ? 1 : -1;
  for (; start != end; start += direction) vertices.push_back(GetVertexOfNode(*start));
  return S_OK;
}

void Subdivision::RestoreHeights(double resolution) {
  for (const auto& [edge, param, point, vertex] : m_Points) {
    if (vertex == 0) continue;  // the run was interrupted before it was added
    const VRKMathPoint a = m_Mesh.GetVertexPosition(edge.first), b = m_Mesh.GetVertexPosition(edge.second);
    const double length = std::hypot(b.x - a.x, b.y - a.y);
    // The height follows the horizontal share: a quarter of the way from height 10 to 20 gives
    // 12.5. On an edge of no length the share is meaningless, but a positive resolution makes the
    // next statement ignore it.
    const double share = std::hypot(point.x - a.x, point.y - a.y) / length;
    m_Mesh.SetVertexPosition(vertex, length < resolution
                                         ? Lerp(a, b, 0.5)
                                         : VRKMathPoint{point.x, point.y, a.z + share * (b.z - a.z)});
  }
}

HRESULT Subdivision::AddEdgeInTriangle(int triangle, const PathPoint& from, const PathPoint& to) {
  // The list holds the triangles with a new point on a side, so a step through any other one is
  // refused.
  if (!std::binary_search(m_Triangles.begin(), m_Triangles.end(), triangle))
    return m_Messages.Fail(27, "AddEdgeInTriangle", " : can not retrieve triangle");
  // Nodes are kept instead of vertices, which do not exist yet; Triangulate may still exchange the
  // ends of chords.
  const Chord chord{triangle, GetNode(from), GetNode(to)};
  if (chord.from == kNoNode || chord.to == kNoNode)
    return m_Messages.Fail(27, "AddEdgeInTriangle", " : missing extremities");
  m_Chords.push_back(chord);
  return S_OK;
}

HRESULT Subdivision::AddSegmentOnEdge(const PathPoint& from, const PathPoint& to,
                                      const std::pair<int, int>& edge) {
  const Segment segment{edge, GetNode(from), GetNode(to)};
  if (segment.from == kNoNode || segment.to == kNoNode)
    return m_Messages.Fail(27, "AddSegmentOnEdge", " : can not retrieve edge vertex");
  // Whether both ends lie on this edge is found out only in AddBarriersOnEdge.
  m_Segments.push_back(segment);
  return S_OK;
}

// The new nodes between two corners, in the direction given.
void Subdivision::AppendNodesInside(int from, int to, std::vector<Node>& nodes) const {
  // Points are stored from the smaller vertex to the larger, so the other direction reads the run
  // backwards. With 100 old vertices, the run {3, 5} gives 104, 105 one way and 105, 104 the
  // other.
  const Run_t run = m_PointsOfEdge.Locate(std::minmax(from, to));
  const int first = m_NbOldVertices + 1;
  if (from < to)
    for (int i = run.start; i < run.end; ++i) nodes.push_back(first + i);
  else
    for (int i = run.end; i-- > run.start;) nodes.push_back(first + i);
}

std::vector<Subdivision::Node> Subdivision::GetNodesOnEdge(const std::pair<int, int>& edge) const {
  std::vector<Node> nodes{edge.first};
  AppendNodesInside(edge.first, edge.second, nodes);
  nodes.push_back(edge.second);
  return nodes;
}

HRESULT Subdivision::GetForbiddenEdges(std::vector<std::pair<int, int>>& edges) const {
  const VRKPolyWatershedTimer timer("VRKPolyWatershedSegmentationOperatorImpl::ComputeWatershedLines");
  m_Run.Begin("ComputeWatershedLines");
  // The caller's list is replaced, not extended.
  edges.clear();
  for (const Segment& segment : m_Segments)
    if (AddBarriersOnEdge(segment, edges) < 0) return E_FAIL;
  if (m_Run.IsInterrupted()) return S_OK;
  m_Run.Progress(0.5);
  for (const Chord& chord : m_Chords) {
    const int a = GetVertexOfNode(chord.from), b = GetVertexOfNode(chord.to);
    if (a == 0 || b == 0) return m_Messages.Fail(kNoKind, "GetForbiddenEdges", " can not find vertices");
    // The smaller vertex goes first so that an edge used by paths in both directions is recognised
    // as one when repetitions are removed.
    edges.push_back(std::minmax(a, b));
  }
  std::sort(edges.begin(), edges.end());
  edges.erase(std::unique(edges.begin(), edges.end()), edges.end());
  timer.Stop();
  return S_OK;
}

// The pieces of a mesh edge between two nodes on it.
HRESULT Subdivision::AddBarriersOnEdge(const Segment& segment,
                                       std::vector<std::pair<int, int>>& edges) const {
  const std::vector<Node> nodes = GetNodesOnEdge(segment.edge);
  const auto from = std::find(nodes.begin(), nodes.end(), segment.from),
             to = std::find(nodes.begin(), nodes.end(), segment.to);
  if (from == nodes.end() || to == nodes.end())
    return m_Messages.Fail(3, "GetForbiddenEdges", " : bad wn - 2");
  // Each piece between neighbouring nodes becomes its own edge: on 4, 101, 102, 9 a segment from
  // 101 to 9 gives 101-102 and 102-9, also where another path made 102. If the start lies behind
  // the end, the loop does nothing.
  for (auto node = from; node < to; ++node) {
    const int a = GetVertexOfNode(node[0]), b = GetVertexOfNode(node[1]);
    if (a == 0 || b == 0) return m_Messages.Fail(kNoKind, "GetForbiddenEdges", " : can not retrieve vertex");
    edges.push_back(std::minmax(a, b));
  }
  return S_OK;
}
