#include "VRKPolyBasinSplitterOperator.h"

#include <algorithm>
#include <cmath>
#include <iostream>
#include <map>
#include <set>

#include "mesh/facet_geometry.h"
#include "mesh_tools/holes.h"
#include "polygon/winding_builder.h"
#include "system/hash_table.h"
#include "system/output.h"

namespace {

constexpr const char* kRun = "VRKPolyBasinSplitterOperatorImpl::Run";

// The vertices on the level. Those within 1e-8 of each other in x and in y are one: walls over one place then
// share their upper corner.
class LevelVertices {
 public:
  LevelVertices(VRKIPolyMesh& mesh, double level) : m_Mesh(mesh), m_Level(level) {
    for (const int v : mesh.GetVertexIterator())
      if (const VRKMathPoint p = mesh.GetVertexPosition(v); p.z == level && Find(p) == 0) Insert(p, v);
  }
  int GetOrAdd(const VRKMathPoint& p) {
    if (const int vertex = Find(p)) return vertex;
    const int vertex = m_Mesh.AddVertex({p.x, p.y, m_Level});
    Insert(p, vertex);
    return vertex;
  }

 private:
  static constexpr double kSpacing = 1e-8;
  using Cell = std::array<double, 2>;

  static Cell CellOf(const VRKMathPoint& p) {
    return {std::floor(p.x / kSpacing), std::floor(p.y / kSpacing)};
  }
  void Insert(const VRKMathPoint& p, int vertex) { m_Vertices.Insert(CellOf(p), vertex); }
  int Find(const VRKMathPoint& p) const {
    const Cell cell = CellOf(p);
    for (const double dx : {0.0, -1.0, 1.0})
      for (const double dy : {0.0, -1.0, 1.0}) {
        const int vertex = m_Vertices.Locate({cell[0] + dx, cell[1] + dy});
        if (vertex == 0) continue;
        const VRKMathVector gap = m_Mesh.GetVertexPosition(vertex) - p;
        if (std::abs(gap.x) <= kSpacing && std::abs(gap.y) <= kSpacing) return vertex;
      }
    return 0;
  }

  VRKIPolyMesh& m_Mesh;
  const double m_Level;
  VRKHTable_K_D<Cell, int> m_Vertices;
};

class VRKPolyBasinSplitterOperatorImpl final : public VRKPolyBasinSplitterOperator {
 public:
  VRKPolyBasinSplitterOperatorImpl(VRKIPolyMesh& mesh, double level) : m_Mesh(mesh), m_Level(level) {}

  void SetTriangles(const std::vector<int>& triangles) override { m_Triangles = triangles; }
  void DisableCheck() override { m_Check = false; }
  void SetObserver(VRKIPolyOperatorObserver*) override {}
  HRESULT Run(int mode) override;

 private:
  HRESULT CheckInput() const;
  void InitCrossedTriangles();
  HRESULT ProduceLoop(bool isFromBoundary, int start, std::vector<int>& loop);
  HRESULT SplitLoopTriangles(const std::vector<int>& loop);
  HRESULT SplitTriangle(int triangle);
  int GetLevelVertexOfEdge(int a, int b);
  void RemoveTriangles(bool isAboveRemoved);
  HRESULT CloseSolid(bool isTurnedUp);

  bool IsAbove(int vertex) const { return m_Mesh.GetVertexPosition(vertex).z >= m_Level; }
  // Side k of the triangle, from corner k on, crosses the level.
  bool IsCrossed(const std::array<int, 3>& corners, int k) const {
    return IsAbove(corners[k]) != IsAbove(corners[(k + 1) % 3]);
  }
  void AddTriangle(int a, int b, int c) {  // one that has lost a corner is left out
    if (a != b && b != c && c != a) m_Mesh.AddTriangle(a, b, c);
  }

  VRKIPolyMesh& m_Mesh;
  const double m_Level;
  bool m_Check = true;
  std::vector<int> m_Triangles;      // to insert the line into
  std::set<int> m_CrossedTriangles;  // not visited yet
  std::set<int> m_BoundaryStarts;    // of these, where a line begins at the border
  std::unique_ptr<LevelVertices> m_LevelVertices;
  std::map<std::pair<int, int>, int> m_LevelVertexOfEdge;
};

HRESULT VRKPolyBasinSplitterOperatorImpl::Run(int mode) {
  if (m_Triangles.empty())
    for (const int t : m_Mesh.GetTriangleIterator()) m_Triangles.push_back(t);
  if (m_Check && CheckInput() < 0) return E_FAIL;
  std::cout << kRun << " : start initialization" << std::endl;
  InitCrossedTriangles();
  std::cout << kRun << " : end initialization" << std::endl;

  std::vector<int> loop;
  while (!m_BoundaryStarts.empty()) {
    const int start = *m_BoundaryStarts.begin();
    m_BoundaryStarts.erase(start);
    std::cout << kRun << " : produce loop from boundary tr = " << start << std::endl;
    if (ProduceLoop(true, start, loop) < 0 || SplitLoopTriangles(loop) < 0) return E_FAIL;
  }
  while (!m_CrossedTriangles.empty()) {
    const int start = *m_CrossedTriangles.begin();
    std::cout << kRun << " : produce loop from tr = " << start << std::endl;
    if (ProduceLoop(false, start, loop) < 0 || SplitLoopTriangles(loop) < 0) return E_FAIL;
  }
  if (mode == kLineOnly) return S_OK;
  if (mode == kBelow || mode == kAbove) RemoveTriangles(mode == kBelow);
  return CloseSolid(mode == kAbove);
}

HRESULT VRKPolyBasinSplitterOperatorImpl::CheckInput() const {
  std::vector<bool> isUsed(static_cast<std::size_t>(m_Mesh.GetMaxVertexIndex()) + 1, false);
  for (const int t : m_Triangles)
    for (const int v : m_Mesh.GetTriangle(t)) isUsed[v] = true;
  for (const int v : m_Mesh.GetVertexIterator())
    if (isUsed[v] && !m_Mesh.CheckVertex(v)) {
      std::cout << kRun << " : vertex " << v << std::endl;
      return E_FAIL;
    }
  for (const int t : m_Triangles) {
    const std::array<int, 3> corners = m_Mesh.GetTriangle(t);
    for (int k = 0; k < 3; ++k)
      if (!m_Mesh.CheckBar(corners[k], corners[(k + 1) % 3])) {
        std::cout << kRun << " : bar " << corners[k] << " " << corners[(k + 1) % 3] << std::endl;
        return E_FAIL;
      }
  }
  return S_OK;
}

void VRKPolyBasinSplitterOperatorImpl::InitCrossedTriangles() {
  m_LevelVertices = std::make_unique<LevelVertices>(m_Mesh, m_Level);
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
    AddTriangle(v[opposite], v[i], split[i]);
    AddTriangle(v[opposite], split[i], v[next]);
  } else {
    const int whole = split[0] == 0 ? 0 : split[1] == 0 ? 1 : 2;
    const int i = (whole + 2) % 3, next = whole, last = (whole + 1) % 3;  // corner i is alone on its side
    AddTriangle(v[i], split[i], split[last]);
    AddTriangle(split[i], v[next], v[last]);
    AddTriangle(split[i], v[last], split[last]);
  }
  return S_OK;
}

int VRKPolyBasinSplitterOperatorImpl::GetLevelVertexOfEdge(int a, int b) {
  int& vertex = m_LevelVertexOfEdge[std::minmax(a, b)];
  if (vertex == 0) {
    const VRKMathPoint p = m_Mesh.GetVertexPosition(a), q = m_Mesh.GetVertexPosition(b);
    vertex = m_LevelVertices->GetOrAdd(Lerp(p, q, (m_Level - p.z) / (q.z - p.z)));
  }
  return vertex;
}

void VRKPolyBasinSplitterOperatorImpl::RemoveTriangles(bool isAboveRemoved) {
  for (const int t : m_Mesh.GetTriangleIterator()) {
    const std::array<VRKMathPoint, 3> corners = m_Mesh.GetTrianglePositions(t);
    if (std::any_of(corners.begin(), corners.end(),
                    [&](const VRKMathPoint& p) { return isAboveRemoved ? p.z > m_Level : p.z < m_Level; }))
      m_Mesh.RemoveTriangle(t);
  }
}

// Walls from the open sides to the level, and the cap between their upper sides. Ground that stays above the
// level keeps its turn, since it is the outside of the solid; ground below it is turned over.
HRESULT VRKPolyBasinSplitterOperatorImpl::CloseSolid(bool isTurnedUp) {
  VRKPolyPolygonWNBuilder2D outline;
  std::vector<int> vertices;  // by vertex of the outline
  VRKMapOfIntToInt corners;   // the other way round, counted from 1
  const VRKMathPoint origin = m_Mesh.GetBoundingBox().GetLowLimit();
  const auto cornerOf = [&](int vertex) {
    if (const int corner = corners.Locate(vertex)) return corner - 1;
    const VRKMathVector p = m_Mesh.GetVertexPosition(vertex) - origin;
    const int corner = outline.AddVertex({p.x, p.y});
    corners.Insert(vertex, corner + 1);
    vertices.push_back(vertex);
    return corner;
  };
  for (const VRKRawCollint& border : VRKPolyGetHolesOper::Run(m_Mesh))
    for (int i = 1; i < border.Size(); ++i) {
      const int a = border[i], b = border[i + 1];
      const int aboveA = m_LevelVertices->GetOrAdd(m_Mesh.GetVertexPosition(a));
      const int aboveB = m_LevelVertices->GetOrAdd(m_Mesh.GetVertexPosition(b));
      AddTriangle(b, a, aboveB);
      AddTriangle(a, aboveA, aboveB);
      outline.AddBar(cornerOf(aboveA), cornerOf(aboveB));
    }
  if (outline.Run([](int winding) { return winding > 0; }) < 0) {
    VRKHVMOutput::GetOut() << kRun << " : error in MakePolygon\n";
    return E_FAIL;
  }
  for (const VRKPolyPolygonWNBuilder2D::NewVertex& vertex : outline.GetNewVertices())
    vertices.push_back(
        m_Mesh.AddVertex({origin.x + vertex.position.x, origin.y + vertex.position.y, m_Level}));

  if (!isTurnedUp)
    for (const int t : m_Mesh.GetTriangleIterator()) {
      const auto [a, b, c] = m_Mesh.GetTriangle(t);
      m_Mesh.SetTriangle(t, b, a, c);
    }
  for (const auto& [a, b, c] : outline.GetTriangles())
    m_Mesh.AddTriangle(vertices[a], vertices[isTurnedUp ? c : b], vertices[isTurnedUp ? b : c]);
  return S_OK;
}

}  // namespace

std::unique_ptr<VRKPolyBasinSplitterOperator> VRKPolyBasinSplitterOperator::CreateInstance(VRKIPolyMesh& mesh,
                                                                                           double level) {
  return std::make_unique<VRKPolyBasinSplitterOperatorImpl>(mesh, level);
}
