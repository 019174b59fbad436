#include "joining/overlay.h"

#include <algorithm>
#include <cmath>

TerrainOverlay::TerrainOverlay(const CommonPlaces& places, const StepsFromWalls& steps)
    : m_Places(places), m_Steps(steps), m_AwayFromWalls(static_cast<std::size_t>(places.GetCount()), -1) {}

VRKPolyPtr<VRKIPolyMesh> TerrainOverlay::Run(const TerrainFaces& faces,
                                             const std::vector<TerrainWall>& walls) {
  const WallTriangles triangles(walls);
  for (const TerrainWall& wall : walls)
    if (!wall.HasHeight()) AddCoveredWall(wall);
  for (const TerrainFaces::Face& face : faces.faces) AddFace(faces, face);
  for (const TerrainWall& wall : walls)
    if (!wall.isAtBorder && wall.HasHeight()) AddWall(wall, triangles);
  if (m_Builder.Run([](int winding) { return winding > 0; }) < 0) return {};
  AddCrossings();
  if (!walls.empty()) JoinCrossingsToVertices();
  const VRKPolyPtr<VRKIPolyMesh> mesh = MakeMesh();
  AddWallsAtBorder(walls, triangles, *mesh);
  return mesh;
}

void TerrainOverlay::AddFace(const TerrainFaces& faces, const TerrainFaces::Face& face) {
  const std::span<const int> corners = faces.GetCorners(face);
  VRKMathVector2D toMiddle;  // from the first corner
  const VRKMathPoint2D first = GetPosition(faces.points[corners[0]]);
  for (const int corner : corners)
    toMiddle = toMiddle + (GetPosition(faces.points[corner]) - first) / static_cast<double>(corners.size());
  m_Face.clear();
  for (const int number : corners) {
    const Point& corner = faces.points[number];
    if (m_Steps.IsAtWall(corner.place))
      m_Face.push_back(AddAtWall(corner, m_Steps.Get(corner, first + toMiddle - GetPosition(corner))));
    else
      m_Face.push_back(AddAwayFromWalls(corner));
  }
  if (m_Face.size() == 3) return m_Builder.AddFace(m_Face[0], m_Face[1], m_Face[2]);
  const bool isClockwise = GetDoubledArea(m_Face) < 0;
  for (std::size_t i = 0; i < m_Face.size(); ++i) {
    const int from = m_Face[i], to = m_Face[(i + 1) % m_Face.size()];
    isClockwise ? m_Builder.AddBar(to, from) : m_Builder.AddBar(from, to);
  }
}

// As the builder sees it: rounding may have turned a narrow face over.
double TerrainOverlay::GetDoubledArea(const std::vector<int>& face) const {
  const Vertex& origin = m_Vertices[face[0]];
  const auto getWay = [&](int vertex) {
    const Vertex& v = m_Vertices[vertex];
    return VRKMathVector2D{v.position.x - origin.position.x, v.position.y - origin.position.y} +
           (v.step - origin.step);
  };
  double area = 0;
  for (std::size_t i = 2; i < face.size(); ++i) area += Cross(getWay(face[i - 1]), getWay(face[i]));
  return area;
}

// Its corners step aside like those of the surfaces between which it stands, and in between like neither.
void TerrainOverlay::AddWall(const TerrainWall& wall, const WallTriangles& triangles) {
  constexpr double kAside = 1e-3;  // of the line
  const VRKMathVector2D way = GetPosition(wall.from[1]) - GetPosition(wall.from[0]),
                        left{-kAside * way.y, kAside * way.x};
  std::array<VRKMathVector2D, 2> from, to;  // steps
  for (int end = 0; end < 2; ++end) {
    const VRKMathVector2D along = end == 0 ? way : -way;
    from[end] = m_Steps.Get(wall.from[end], along + left);
    to[end] = m_Steps.Get(wall.to[end], along - left);
  }
  for (const auto& triangle : triangles.Get(wall)) {
    m_Face.clear();
    for (const auto& [end, point] : triangle) {
      const double low = wall.from[end].z, high = wall.to[end].z,
                   t = low != high ? (point.z - low) / (high - low) : 0;
      m_Face.push_back(
          AddAtWall(point, {std::lerp(from[end].x, to[end].x, t), std::lerp(from[end].y, to[end].y, t)}));
    }
    m_Builder.AddFace(m_Face[0], m_Face[1], m_Face[2]);
  }
}

// Its ends get the height of what covers it, not of the ground at its foot.
void TerrainOverlay::AddCoveredWall(const TerrainWall& wall) {
  for (const Point& end : wall.from)
    if (!m_Steps.IsAtWall(end.place)) AddAwayFromWalls(end);
}

// Of all that stands at a place away from walls, the first one gives the height.
int TerrainOverlay::AddAwayFromWalls(const Point& corner) {
  int& vertex = m_AwayFromWalls[corner.place];
  if (vertex < 0) vertex = AddVertex(corner, {});
  return vertex;
}

int TerrainOverlay::AddAtWall(const Point& corner, const VRKMathVector2D& step) {
  const std::pair key(corner.place, corner.z);
  const int first = m_AtWalls.Locate(key) - 1;
  if (first >= 0 && m_Vertices[first].step == step) return first;
  const int vertex = AddVertex(corner, step);
  if (first >= 0)
    m_Vertices[vertex].first = first;
  else
    m_AtWalls.Insert(key, vertex + 1);
  return vertex;
}

int TerrainOverlay::AddVertex(const Point& corner, const VRKMathVector2D& step) {
  const VRKMathPoint2D p = GetPosition(corner);
  const int vertex = m_Builder.AddVertex(p + step);
  m_Vertices.push_back({{p.x, p.y, corner.z}, step, vertex});
  return vertex;
}

void TerrainOverlay::AddCrossings() {
  for (const auto& [position, from, to, t] : m_Builder.GetNewVertices()) {
    const Vertex &a = m_Vertices[from], &b = m_Vertices[to];
    const VRKMathPoint2D p = position - (a.step + t * (b.step - a.step));
    const int vertex = static_cast<int>(m_Vertices.size());
    m_Vertices.push_back({{p.x, p.y, std::lerp(a.position.z, b.position.z, t)}, {}, vertex});
  }
}

// A side that ends at a wall turns a little with its step. Where another piece has a part of that side only,
// the two cross beside its end: such points are one.
void TerrainOverlay::JoinCrossingsToVertices() {
  HeightRange heights;
  for (const Vertex& vertex : m_Vertices) heights.Add(vertex.position.z);
  const double apart = 10 * m_Steps.GetHair(), rise = 1e-6 * (heights.high - heights.low);
  const auto getFirst = [&](int v) {
    while (m_Vertices[v].first != v) v = m_Vertices[v].first;
    return v;
  };
  for (const std::array<int, 3>& triangle : m_Builder.GetTriangles())
    for (int k = 0; k < 3; ++k) {
      const int a = getFirst(triangle[k]), b = getFirst(triangle[(k + 1) % 3]);
      const VRKMathVector way = m_Vertices[b].position - m_Vertices[a].position;
      if (std::abs(way.x) <= apart && std::abs(way.y) <= apart && std::abs(way.z) <= rise)
        m_Vertices[std::max(a, b)].first = std::min(a, b);
    }
  for (Vertex& vertex : m_Vertices) vertex.first = getFirst(vertex.first);
}

// By the vertices that stand for theirs. Where several have become one, two triangles may lie on the same
// three and run opposite ways: a fold without width, which is left out.
std::vector<std::array<int, 3>> TerrainOverlay::GetTriangles() const {
  std::vector<char> standsForOthers(m_Vertices.size());
  for (int v = 0; const Vertex& vertex : m_Vertices)
    if (vertex.first != v++) standsForOthers[vertex.first] = 1;

  std::vector<std::array<int, 3>> triangles;
  triangles.reserve(m_Builder.GetTriangles().size());
  VRKHTable_K_D<std::array<int, 3>, int> places;  // in the list, + 1, by corners, the lowest first
  for (std::array<int, 3> corners : m_Builder.GetTriangles()) {
    for (int& corner : corners) corner = m_Vertices[corner].first;
    const auto [a, b, c] = corners;
    if (a == b || b == c || c == a) continue;
    triangles.push_back(corners);
    if (standsForOthers[a] + standsForOthers[b] + standsForOthers[c] == 0) continue;
    std::ranges::rotate(corners, std::ranges::min_element(corners));
    const std::array back{corners[0], corners[2], corners[1]};
    if (const int place = places.Locate(back)) {
      triangles[place - 1] = triangles.back() = {};
      places.Update(back, 0);
    } else {
      places.Update(corners, static_cast<int>(triangles.size()));
    }
  }
  std::erase(triangles, std::array<int, 3>{});
  return triangles;
}

// With the vertices in use only, in their order.
VRKPolyPtr<VRKIPolyMesh> TerrainOverlay::MakeMesh() {
  const std::vector<std::array<int, 3>> triangles = GetTriangles();
  for (const auto& triangle : triangles)
    for (const int v : triangle) m_Vertices[v].number = 1;
  const VRKPolyPtr<VRKIPolyMesh> mesh = VRKIPolyMesh::New();
  mesh->Reserve(static_cast<int>(m_Vertices.size()), static_cast<int>(triangles.size()));
  for (Vertex& vertex : m_Vertices)
    if (vertex.number != 0) vertex.number = mesh->AddVertex(vertex.position);
  for (const auto& [a, b, c] : triangles)
    mesh->AddTriangle(m_Vertices[a].number, m_Vertices[b].number, m_Vertices[c].number);
  return mesh;
}

// Nothing lies beyond these, seen from above. Where another piece does, the border was none.
void TerrainOverlay::AddWallsAtBorder(const std::vector<TerrainWall>& walls, const WallTriangles& triangles,
                                      VRKIPolyMesh& mesh) const {
  VRKHTable_K_D<std::pair<int, double>, int> added;  // vertices of the mesh
  const auto findNumber = [&](const Point& p) {
    const int vertex = m_AtWalls.Locate({p.place, p.z}) - 1;
    const int number = vertex >= 0 ? m_Vertices[m_Vertices[vertex].first].number : 0;
    return number != 0 ? number : added.Locate({p.place, p.z});
  };
  const auto getNumber = [&](const Point& p) {
    if (const int number = findNumber(p)) return number;
    const VRKMathPoint2D position = GetPosition(p);
    const int number = mesh.AddVertex({position.x, position.y, p.z});
    added.Insert({p.place, p.z}, number);
    return number;
  };
  std::vector<const TerrainWall*> atBorder;
  for (const TerrainWall& wall : walls)
    if (wall.isAtBorder && mesh.IsBoundaryEdge(findNumber(wall.from[0]), findNumber(wall.from[1])))
      atBorder.push_back(&wall);
  for (const TerrainWall* wall : atBorder)
    for (const auto& [a, b, c] : triangles.Get(*wall))
      mesh.AddTriangle(getNumber(a.point), getNumber(b.point), getNumber(c.point));
}
