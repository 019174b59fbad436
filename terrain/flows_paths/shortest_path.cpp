/*
 * Finds the way between two vertices of a basin, along triangle edges, with the smallest sum of
 * height differences. Init numbers the vertices by their places in a sorted list and builds the
 * graph, so it has to run before FindPath. FindPath searches outwards from the bottom, so that the
 * predecessors lead from a saddle to it, and keeps that search while the bottom stays the same.
 */
#include "flows_paths/shortest_path.h"

#include <algorithm>
#include <cmath>
#include <queue>

#include "blocks/path_points.h"

namespace {

// Needs increasing vertices; -1 means that the vertex is not in the basin.
int FindPlace(const std::vector<int>& vertices, int vertex) {
  const auto found = std::lower_bound(vertices.begin(), vertices.end(), vertex);
  return found != vertices.end() && *found == vertex ? static_cast<int>(found - vertices.begin()) : -1;
}

}  // namespace

HRESULT ShortestPathFallbackOperator::Init() {
  m_Source = -1;
  m_Vertices.clear();
  for (const int t : m_Cell.m_Triangles)
    for (const int v : m_Mesh.GetTriangle(t)) m_Vertices.push_back(v);
  std::sort(m_Vertices.begin(), m_Vertices.end());
  m_Vertices.erase(std::unique(m_Vertices.begin(), m_Vertices.end()), m_Vertices.end());

  m_Graph.assign(m_Vertices.size(), {});
  for (const int t : m_Cell.m_Triangles) {
    const std::array<int, 3> corners = m_Mesh.GetTriangle(t);
    for (int k = 0; k < 3; ++k) {
      const int a = corners[k], b = corners[(k + 1) % 3];
      // A rise costs as much as a fall: from height 5 over 8 to 1 costs 3 + 7 = 10, straight down
      // only 4.
      const double weight = std::abs(m_Mesh.GetVertexPosition(a).z - m_Mesh.GetVertexPosition(b).z);
      m_Graph[FindPlace(m_Vertices, a)].push_back({FindPlace(m_Vertices, b), weight});
    }
  }
  // With a fixed order the choice among equally long ways does not depend on the order of the
  // triangles.
  for (std::vector<Edge>& edges : m_Graph) std::sort(edges.begin(), edges.end());
  return S_OK;
}

HRESULT ShortestPathFallbackOperator::FindPath(int saddle, int bottom, std::vector<PathElem>& elements) {
  const int source = FindPlace(m_Vertices, bottom), start = FindPlace(m_Vertices, saddle);
  if (source < 0 || start < 0) return E_FAIL;
  if (source != m_Source) RunDijkstra(source);
  if (m_Predecessors[start] < 0) return E_FAIL;
  const auto at = [&](int place) {
    const int vertex = m_Vertices[place];
    return PathPoint{m_Mesh.GetVertexPosition(vertex), PointPos::AtVertex(vertex)};
  };
  for (int place = start; place != source; place = m_Predecessors[place])
    elements.push_back({at(place), at(m_Predecessors[place]), PathElem::AlongEdge});
  return S_OK;
}

// Dijkstra 1959. Of equally long ways the one that was found first stays.
void ShortestPathFallbackOperator::RunDijkstra(int source) {
  m_Source = source;
  m_Predecessors.assign(m_Vertices.size(), -1);
  // The source leads to itself and so counts as reached: a saddle that is also the bottom succeeds
  // without steps.
  m_Predecessors[source] = source;
  std::vector<double> distances(m_Vertices.size(), VRKMathInfinite);
  distances[source] = 0;
  using Candidate = std::pair<double, int>;  // distance, place
  std::priority_queue<Candidate, std::vector<Candidate>, std::greater<>> queue;
  queue.emplace(0, source);
  while (!queue.empty()) {
    const auto [distance, place] = queue.top();
    queue.pop();
    // A shorter way was found after this entry had been queued.
    if (distance > distances[place]) continue;
    for (const Edge& edge : m_Graph[place]) {
      const double next = distance + edge.weight;
      if (!(next < distances[edge.to])) continue;
      distances[edge.to] = next;
      m_Predecessors[edge.to] = place;
      queue.emplace(next, edge.to);
    }
  }
}
