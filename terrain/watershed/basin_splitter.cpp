#include "VRKPolyBasinSplitterOperator.h"

#include <algorithm>
#include <cmath>
#include <map>
#include <set>

#include "blocks/operator_run.h"
#include "blocks/vertex_height.h"
#include "mesh/facet_geometry.h"
#include "mesh_tools/checks.h"
#include "mesh_tools/components.h"
#include "mesh_tools/facet_sets.h"
#include "polygon/winding_builder.h"
#include "system/hash_table.h"

namespace {

void Write(const std::string& text) {
  WriteToStandardOutput("VRKPolyBasinSplitterOperatorImpl::Run : " + text);
}

using Triangles = std::vector<std::array<int, 3>>;

// Whether every side of the triangles and of the bars runs as often one way as the other.
bool IsClosedBy(const Triangles& triangles, std::vector<std::pair<int, int>> sides) {
  for (const std::array<int, 3>& triangle : triangles)
    for (int k = 0; k < 3; ++k) sides.emplace_back(triangle[k], triangle[(k + 1) % 3]);
  std::vector<std::pair<int, int>> opposite;
  for (const auto& [from, to] : sides) opposite.emplace_back(to, from);
  std::sort(sides.begin(), sides.end());
  std::sort(opposite.begin(), opposite.end());
  return sides == opposite;
}

class VRKPolyBasinSplitterOperatorImpl final : public VRKPolyBasinSplitterOperator {
 public:
  VRKPolyBasinSplitterOperatorImpl(VRKIPolyMesh& mesh, double level) : m_Mesh(mesh), m_Level(level) {}

  void SetTriangles(const std::vector<int>& triangles) override { m_Triangles = triangles; }
  void DisableCheck() override { m_Check = false; }
  void SetObserver(VRKIPolyOperatorObserver*) override {}
  HRESULT Run(int mode) override;

 private:
  HRESULT CheckInput() const;
  void MoveOntoLevel();
  void InitCrossedTriangles();
  HRESULT ProduceLoop(bool isFromBoundary, int start, std::vector<int>& loop);
  HRESULT SplitLoopTriangles(const std::vector<int>& loop);
  HRESULT SplitTriangle(int triangle);
  int GetLevelVertexOfEdge(int a, int b);
  int ProjectOnLevel(int vertex);
  void RemoveTriangles(bool isAboveRemoved);
  void CloseSolid(bool isTurnedUp);
  std::vector<std::pair<int, int>> AddWalls(const VRKRawCollint& ground);
  Triangles MakeCap(const std::vector<std::pair<int, int>>& outline, const VRKRawCollint& ground);

  bool IsAbove(int vertex) const { return m_Mesh.GetVertexPosition(vertex).z >= m_Level; }
  // Side k of the triangle, from corner k on, crosses the level.
  bool IsCrossed(const std::array<int, 3>& corners, int k) const {
    return IsAbove(corners[k]) != IsAbove(corners[(k + 1) % 3]);
  }

  VRKIPolyMesh& m_Mesh;
  const double m_Level;
  bool m_Check = true;
  std::vector<int> m_Triangles;      // to insert the line into
  std::set<int> m_CrossedTriangles;  // not visited yet
  std::set<int> m_BoundaryStarts;    // of these, where a line begins at the border
  std::map<std::pair<int, int>, int> m_LevelVertexOfEdge;
  std::map<int, int> m_CopyOnLevel;  // by vertex
};

HRESULT VRKPolyBasinSplitterOperatorImpl::Run(int mode) {
  if (!std::isfinite(m_Level)) return E_FAIL;
  if (m_Triangles.empty())
    for (const int t : m_Mesh.GetTriangleIterator()) m_Triangles.push_back(t);
  if (m_Check && CheckInput() < 0) return E_FAIL;
  Write("start initialization");
  MoveOntoLevel();
  InitCrossedTriangles();
  Write("end initialization");

  std::vector<int> loop;
  while (!m_BoundaryStarts.empty()) {
    const int start = *m_BoundaryStarts.begin();
    m_BoundaryStarts.erase(start);
    Write("produce loop from boundary tr = " + std::to_string(start));
    if (ProduceLoop(true, start, loop) < 0 || SplitLoopTriangles(loop) < 0) return E_FAIL;
  }
  while (!m_CrossedTriangles.empty()) {
    const int start = *m_CrossedTriangles.begin();
    Write("produce loop from tr = " + std::to_string(start));
    if (ProduceLoop(false, start, loop) < 0 || SplitLoopTriangles(loop) < 0) return E_FAIL;
  }
  if (mode == kLineOnly) return S_OK;
  if (mode == kBelow || mode == kAbove) RemoveTriangles(mode == kBelow);
  CloseSolid(mode == kAbove);
  return S_OK;
}

HRESULT VRKPolyBasinSplitterOperatorImpl::CheckInput() const {
  std::vector<bool> isUsed(static_cast<std::size_t>(m_Mesh.GetMaxVertexIndex()) + 1, false);
  for (const int t : m_Triangles)
    for (const int v : m_Mesh.GetTriangle(t)) isUsed[v] = true;
  for (const int v : m_Mesh.GetVertexIterator())
    if (isUsed[v] && !m_Mesh.CheckVertex(v)) {
      Write("vertex " + std::to_string(v));
      return E_FAIL;
    }
  for (const int t : m_Triangles) {
    const std::array<int, 3> corners = m_Mesh.GetTriangle(t);
    for (int k = 0; k < 3; ++k)
      if (!m_Mesh.CheckBar(corners[k], corners[(k + 1) % 3])) {
        Write("bar " + std::to_string(corners[k]) + " " + std::to_string(corners[(k + 1) % 3]));
        return E_FAIL;
      }
  }
  return S_OK;
}

// Vertices that the level line would pass so closely that rounding could not keep the two apart. On ground in
// whole metres whole shores lie there, when the level is a rounding step off.
void VRKPolyBasinSplitterOperatorImpl::MoveOntoLevel() {
  constexpr double kHighest = 1000;  // widths: heights may be in another unit, but beyond that they are marks
  const VRKMathBox box = GetBoxOfFacets(m_Mesh);
  const VRKMathVector extent = box.GetHighLimit() - box.GetLowLimit();
  const double width = std::max(extent.x, extent.y);
  const double nearest = 2e-11 * std::max(width, std::min(extent.z, kHighest * width));
  std::vector<int> near;
  for (const int t : m_Triangles) {
    const std::array<int, 3> corners = m_Mesh.GetTriangle(t);
    for (int k = 0; k < 3; ++k) {
      const int v = corners[k], w = corners[(k + 1) % 3];
      const VRKMathPoint p = m_Mesh.GetVertexPosition(v), q = m_Mesh.GetVertexPosition(w);
      if (!(std::min(p.z, q.z) < m_Level && m_Level < std::max(p.z, q.z))) continue;
      const double perHeight = p.DistanceTo(q) / std::abs(q.z - p.z);
      if (std::abs(m_Level - p.z) * perHeight < nearest) near.push_back(v);
      if (std::abs(m_Level - q.z) * perHeight < nearest) near.push_back(w);
    }
  }
  for (const int v : near) SetHeight(m_Mesh, v, m_Level);
}

void VRKPolyBasinSplitterOperatorImpl::InitCrossedTriangles() {
  for (const int t : m_Triangles) {
    const std::array<int, 3> corners = m_Mesh.GetTriangle(t), neighbours = m_Mesh.GetTriangleNeighbors(t);
    for (int k = 0; k < 3; ++k) {
      if (!IsCrossed(corners, k)) continue;
      m_CrossedTriangles.insert(t);
      if (neighbours[k] == 0) m_BoundaryStarts.insert(t);
    }
  }
}

// Follows the level line from triangle to triangle, up to the border of the mesh or of the triangles given,
// or round to its start. What an open line has on the other side of its start is left for the next loop.
HRESULT VRKPolyBasinSplitterOperatorImpl::ProduceLoop(bool isFromBoundary, int start,
                                                      std::vector<int>& loop) {
  loop.clear();
  const std::array<int, 3> first = m_Mesh.GetTriangle(start);
  int entry = 0;
  while (entry < 3 &&
         !(IsCrossed(first, entry) && (!isFromBoundary || m_Mesh.GetTriangleNeighbors(start)[entry] == 0)))
    ++entry;
  if (entry == 3) return E_FAIL;
  for (int t = start; m_CrossedTriangles.erase(t) > 0;) {
    loop.push_back(t);
    m_BoundaryStarts.erase(t);
    const std::array<int, 3> corners = m_Mesh.GetTriangle(t);
    const int exit = IsCrossed(corners, (entry + 1) % 3) ? (entry + 1) % 3 : (entry + 2) % 3;
    t = m_Mesh.GetTriangleNeighbors(t)[exit];
    if (t == 0) break;
    // The next triangle runs along the same side the other way.
    entry = VRKFacetCorner(m_Mesh.GetTriangle(t), corners[(exit + 1) % 3]);
  }
  return S_OK;
}

HRESULT VRKPolyBasinSplitterOperatorImpl::SplitLoopTriangles(const std::vector<int>& loop) {
  for (const int t : loop)
    if (SplitTriangle(t) < 0) return E_FAIL;
  return S_OK;
}

// Corners on the level are not cut off: only sides with one end above it and one below are split.
HRESULT VRKPolyBasinSplitterOperatorImpl::SplitTriangle(int triangle) {
  const std::array<int, 3> v = m_Mesh.GetTriangle(triangle);
  const auto sign = [&](int vertex) {
    const double z = m_Mesh.GetVertexPosition(vertex).z;
    return (z > m_Level) - (z < m_Level);
  };
  std::array<int, 3> split{};  // by side: the vertex on it, 0 = none
  for (int k = 0; k < 3; ++k)
    if (sign(v[k]) * sign(v[(k + 1) % 3]) < 0) split[k] = GetLevelVertexOfEdge(v[k], v[(k + 1) % 3]);
  const auto nbSplit = 3 - std::count(split.begin(), split.end(), 0);
  if (nbSplit == 0) return S_OK;
  if (m_Mesh.RemoveTriangle(triangle) < 0) return E_FAIL;
  if (nbSplit == 1) {
    const int i = split[0] ? 0 : split[1] ? 1 : 2, next = (i + 1) % 3, opposite = (i + 2) % 3;
    m_Mesh.AddTriangle(v[opposite], v[i], split[i]);
    m_Mesh.AddTriangle(v[opposite], split[i], v[next]);
  } else {
    const int whole = split[0] == 0 ? 0 : split[1] == 0 ? 1 : 2;
    const int i = (whole + 2) % 3, next = whole, last = (whole + 1) % 3;  // corner i is alone on its side
    m_Mesh.AddTriangle(v[i], split[i], split[last]);
    m_Mesh.AddTriangle(split[i], v[next], v[last]);
    m_Mesh.AddTriangle(split[i], v[last], split[last]);
  }
  return S_OK;
}

int VRKPolyBasinSplitterOperatorImpl::GetLevelVertexOfEdge(int a, int b) {
  int& vertex = m_LevelVertexOfEdge[std::minmax(a, b)];
  if (vertex == 0) {
    const VRKMathPoint p = m_Mesh.GetVertexPosition(a), q = m_Mesh.GetVertexPosition(b);
    const VRKMathPoint crossing = Lerp(p, q, (m_Level - p.z) / (q.z - p.z));
    vertex = m_Mesh.AddVertex({crossing.x, crossing.y, m_Level});
  }
  return vertex;
}

int VRKPolyBasinSplitterOperatorImpl::ProjectOnLevel(int vertex) {
  const VRKMathPoint p = m_Mesh.GetVertexPosition(vertex);
  if (p.z == m_Level) return vertex;
  int& copy = m_CopyOnLevel[vertex];
  if (copy == 0) copy = m_Mesh.AddVertex({p.x, p.y, m_Level});
  return copy;
}

// Level ground at the cut is no part of a solid on either side.
void VRKPolyBasinSplitterOperatorImpl::RemoveTriangles(bool isAboveRemoved) {
  for (const int t : m_Mesh.GetTriangleIterator()) {
    const auto [a, b, c] = m_Mesh.GetTrianglePositions(t);
    const auto [low, high] = std::minmax({a.z, b.z, c.z});
    if (isAboveRemoved ? high > m_Level || low == m_Level : low < m_Level || high == m_Level)
      m_Mesh.RemoveTriangle(t);
  }
}

// Ground that stays above the level keeps its turn, since it is the outside of the solid; ground below it is
// turned over.
void VRKPolyBasinSplitterOperatorImpl::CloseSolid(bool isTurnedUp) {
  VRKPolyTerrainFacing::TurnUp(m_Mesh);
  Triangles caps;
  for (const VRKRawCollint& ground : VRKPolyMeshComponentOper::Run(m_Mesh)) {
    const Triangles cap = MakeCap(AddWalls(ground), ground);
    caps.insert(caps.end(), cap.begin(), cap.end());
  }
  if (!isTurnedUp)
    for (const int t : m_Mesh.GetTriangleIterator()) {
      const auto [a, b, c] = m_Mesh.GetTriangle(t);
      m_Mesh.SetTriangle(t, b, a, c);
    }
  for (const auto& [a, b, c] : caps) m_Mesh.AddTriangle(a, isTurnedUp ? c : b, isTurnedUp ? b : c);
}

// From the open sides of a part of the ground to the level, where the upper sides of the walls are the
// outline of its cap.
std::vector<std::pair<int, int>> VRKPolyBasinSplitterOperatorImpl::AddWalls(const VRKRawCollint& ground) {
  std::vector<std::pair<int, int>> outline;
  for (const int t : ground) {
    const std::array<int, 3> corners = m_Mesh.GetTriangle(t), neighbours = m_Mesh.GetTriangleNeighbors(t);
    for (int k = 0; k < 3; ++k) {
      if (neighbours[k] != 0) continue;
      const int a = corners[k], b = corners[(k + 1) % 3], aboveA = ProjectOnLevel(a),
                aboveB = ProjectOnLevel(b);
      if (aboveB != b) m_Mesh.AddTriangle(b, a, aboveB);
      if (aboveA != a) m_Mesh.AddTriangle(a, aboveA, aboveB);
      outline.emplace_back(aboveA, aboveB);
    }
  }
  return outline;
}

// Counter-clockwise seen from above.
Triangles VRKPolyBasinSplitterOperatorImpl::MakeCap(const std::vector<std::pair<int, int>>& outline,
                                                    const VRKRawCollint& ground) {
  VRKPolyPolygonWNBuilder2D builder;
  std::vector<int> vertices;  // by vertex of the builder
  VRKMapOfIntToInt corners;   // the other way round
  const VRKMathPoint origin = m_Mesh.GetVertexPosition(m_Mesh.GetTriangle(ground[1])[0]);
  const auto cornerOf = [&](int vertex) {
    if (corners.Insert(vertex, static_cast<int>(vertices.size()))) {
      const VRKMathVector p = m_Mesh.GetVertexPosition(vertex) - origin;
      builder.AddVertex({p.x, p.y});
      vertices.push_back(vertex);
    }
    return corners.Locate(vertex);
  };
  std::vector<std::pair<int, int>> opposite;
  for (const auto& [from, to] : outline) {
    builder.AddBar(cornerOf(from), cornerOf(to));
    opposite.emplace_back(to, from);
  }
  Triangles cap;
  if (builder.Run([](int winding) { return winding > 0; }) >= 0 && builder.GetNewVertices().empty())
    for (const auto& [a, b, c] : builder.GetTriangles())
      cap.push_back({vertices[a], vertices[b], vertices[c]});
  if (IsClosedBy(cap, opposite)) return cap;

  // Parts of the outline that touch, or nearly do, leave gaps. The ground itself, lifted to the level, has
  // none.
  cap.clear();
  for (const int t : ground) {
    std::array<int, 3> triangle = m_Mesh.GetTriangle(t);
    for (int& vertex : triangle) vertex = ProjectOnLevel(vertex);
    cap.push_back(triangle);
  }
  return cap;
}

}  // namespace

std::unique_ptr<VRKPolyBasinSplitterOperator> VRKPolyBasinSplitterOperator::CreateInstance(VRKIPolyMesh& mesh,
                                                                                           double level) {
  return std::make_unique<VRKPolyBasinSplitterOperatorImpl>(mesh, level);
}
