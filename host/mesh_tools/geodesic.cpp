/*
 * Searches outward over the mesh edges from all starts at once. The queue hands out the nearest
 * waiting vertex, Settle makes it final and offers its neighbours a way through it, and Reach
 * records each better offer. Run goes on with the kept search while the starts and the mesh stamp
 * are the same, whereas RunToNearest begins anew. GetShortestPath reads the predecessors that a
 * successful run has left.
 */
#include "mesh_tools/geodesic.h"

#include <algorithm>

void VRKPolyMeshGeodesicOperator::SetStartExtremities(std::span<const int> starts) {
  m_IsFound = false;
  if (std::ranges::equal(starts, m_Starts)) return;
  m_Starts.assign(starts.begin(), starts.end());
  m_HasSearch = false;
}

int VRKPolyMeshGeodesicOperator::Run() {
  m_IsFound = false;
  if (!m_Mesh->IsValidVertex(m_End)) return 1;
  if (!m_HasSearch || m_SearchStamp != m_Mesh->GetStamp()) StartSearch();
  while (!m_Reached[m_End].isFinal && !m_Queue.empty()) {
    const int vertex = m_Queue.top().vertex;
    m_Queue.pop();
    // Reach queues a vertex again instead of changing its older entry, so outdated entries come up
    // later and must be skipped.
    if (!m_Reached[vertex].isFinal) Settle(vertex);
  }
  m_IsFound = m_Reached[m_End].isFinal;
  return m_IsFound ? 0 : 1;
}

int VRKPolyMeshGeodesicOperator::RunToNearest(const std::function<bool(int vertex)>& isWanted) {
  m_IsFound = false;
  StartSearch();
  while (!m_IsFound && !m_Queue.empty()) {
    const int vertex = m_Queue.top().vertex;
    m_Queue.pop();
    if (m_Reached[vertex].isFinal) continue;
    Settle(vertex);
    m_End = vertex;
    m_IsFound = isWanted(vertex);
  }
  return m_IsFound ? 0 : 1;
}

void VRKPolyMeshGeodesicOperator::StartSearch() {
  // With the stamp unchanged the table still fits, and clearing the met vertices costs only what
  // the last search touched.
  if (m_SearchStamp == m_Mesh->GetStamp())
    for (const int v : m_Met) m_Reached[v] = {};
  else
    m_Reached.assign(static_cast<std::size_t>(m_Mesh->GetMaxVertexIndex()) + 1, {});
  m_Met.clear();
  m_Queue = {};
  m_HasSearch = true;
  m_SearchStamp = m_Mesh->GetStamp();
  // A start listed twice already has distance 0 the second time and is passed over.
  for (const int v : m_Starts)
    if (m_Mesh->IsValidVertex(v) && m_Reached[v].distance < 0) Reach(v, 0, 0);
}

void VRKPolyMeshGeodesicOperator::Reach(int vertex, double distance, int predecessor) {
  if (m_Reached[vertex].distance < 0) m_Met.push_back(vertex);
  m_Reached[vertex] = {distance, predecessor, false};
  m_Queue.push({distance, vertex});
}

void VRKPolyMeshGeodesicOperator::Settle(int vertex) {
  m_Reached[vertex].isFinal = true;
  const VRKMathPoint p = m_Mesh->GetVertexPosition(vertex);
  VRKRawCollint neighbours;
  m_Mesh->GetVertexNeighborsOfVertex(vertex, neighbours);
  for (const int next : neighbours) {
    Reached& reached = m_Reached[next];
    if (reached.isFinal) continue;
    const double distance = m_Reached[vertex].distance + p.DistanceTo(m_Mesh->GetVertexPosition(next));
    // From a vertex at 2, an edge of length 3 offers 5: that replaces 7, while against 5 it can
    // only lower the predecessor.
    if (reached.distance < 0 || distance < reached.distance)
      Reach(next, distance, vertex);
    else if (distance == reached.distance)
      reached.predecessor = std::min(reached.predecessor, vertex);
  }
}

double VRKPolyMeshGeodesicOperator::GetShortestPath(VRKRawCollint& path) const {
  path.RemoveAll();
  if (!m_IsFound) return 0;
  std::vector<int> vertices;
  // Starts were reached with predecessor 0, which ends the chain.
  for (int v = m_End; v != 0; v = m_Reached[v].predecessor) vertices.push_back(v);
  std::reverse(vertices.begin(), vertices.end());
  path = VRKRawCollint(std::move(vertices));
  return m_Reached[m_End].distance;
}
