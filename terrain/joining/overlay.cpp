#include "joining/overlay.h"

#include <cmath>

TerrainOverlay::TerrainOverlay(const CommonPlaces& places, const StepsFromWalls& steps)
    : m_Places(places), m_Steps(steps), m_AwayFromWalls(static_cast<std::size_t>(places.GetCount()), -1) {}

VRKPolyPtr<VRKIPolyMesh> TerrainOverlay::Run(const TerrainFaces& faces,
                                             const std::vector<WallTriangle>& walls) {
  for (const TerrainFaces::Face& face : faces.faces) AddFace(faces, face);
  for (const WallTriangle& triangle : walls) {
    const std::vector<int>& numbers = AddCorners(triangle);
    m_Builder.AddFace(numbers[0], numbers[1], numbers[2]);
  }
  if (m_Builder.Run([](int winding) { return winding > 0; }) < 0) return {};
  AddCrossings();
  return MakeMesh();
}

void TerrainOverlay::AddFace(const TerrainFaces& faces, const TerrainFaces::Face& face) {
  m_Corners.clear();
  for (const int corner : faces.GetCorners(face)) m_Corners.push_back(faces.points[corner]);
  const std::vector<int>& numbers = AddCorners(m_Corners);
  if (numbers.size() == 3) {
    m_Builder.AddFace(numbers[0], numbers[1], numbers[2]);
    return;
  }
  const bool isClockwise = GetDoubledArea(numbers) < 0;
  for (std::size_t i = 0; i < numbers.size(); ++i) {
    const int from = numbers[i], to = numbers[(i + 1) % numbers.size()];
    isClockwise ? m_Builder.AddBar(to, from) : m_Builder.AddBar(from, to);
  }
}

// As the builder sees it: a face without width gets one from its steps.
double TerrainOverlay::GetDoubledArea(const std::vector<int>& vertices) const {
  const auto getWay = [&](int vertex) {
    const Vertex &v = m_Vertices[vertex], &origin = m_Vertices[vertices[0]];
    return VRKMathVector2D{v.position.x - origin.position.x, v.position.y - origin.position.y} +
           (v.step - origin.step);
  };
  double area = 0;
  for (std::size_t i = 2; i < vertices.size(); ++i)
    area += Cross(getWay(vertices[i - 1]), getWay(vertices[i]));
  return area;
}

const std::vector<int>& TerrainOverlay::AddCorners(std::span<const TerrainFaces::Point> corners) {
  m_Numbers.clear();
  for (std::size_t i = 0; i < corners.size(); ++i)
    m_Numbers.push_back(m_Steps.IsAtWall(corners[i].place) ? AddAtWall(corners[i], GetLongerSide(corners, i))
                                                           : AddAwayFromWalls(corners[i]));
  return m_Numbers;
}

VRKMathVector2D TerrainOverlay::GetLongerSide(std::span<const TerrainFaces::Point> corners,
                                              std::size_t corner) const {
  const VRKMathPoint2D p = m_Places[corners[corner].place].GetPosition();
  const auto getSide = [&](std::size_t other) {
    return m_Places[corners[other % corners.size()].place].GetPosition() - p;
  };
  const VRKMathVector2D next = getSide(corner + 1), last = getSide(corner + corners.size() - 1);
  return next.Norm() > last.Norm() ? next : last;
}

// Of all that stands at a place away from walls, the first one gives the height.
int TerrainOverlay::AddAwayFromWalls(const TerrainFaces::Point& corner) {
  int& vertex = m_AwayFromWalls[corner.place];
  if (vertex < 0) vertex = AddVertex(corner, {});
  return vertex;
}

int TerrainOverlay::AddAtWall(const TerrainFaces::Point& corner, const VRKMathVector2D& line) {
  const VRKMathVector2D step = m_Steps.Get(corner, line);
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

int TerrainOverlay::AddVertex(const TerrainFaces::Point& corner, const VRKMathVector2D& step) {
  const VRKMathPoint2D p = m_Places[corner.place].GetPosition();
  const int number = m_Builder.AddVertex(p + step);
  m_Vertices.push_back({{p.x, p.y, corner.z}, step, number});
  return number;
}

void TerrainOverlay::AddCrossings() {
  for (const auto& [position, from, to, t] : m_Builder.GetNewVertices()) {
    const Vertex &a = m_Vertices[from], &b = m_Vertices[to];
    const VRKMathPoint2D p = position - (a.step + t * (b.step - a.step));
    const int number = static_cast<int>(m_Vertices.size());
    m_Vertices.push_back({{p.x, p.y, std::lerp(a.position.z, b.position.z, t)}, {}, number});
  }
}

// With the vertices in use only, in their order.
VRKPolyPtr<VRKIPolyMesh> TerrainOverlay::MakeMesh() const {
  const std::vector<std::array<int, 3>>& triangles = m_Builder.GetTriangles();
  std::vector<int> numbers(m_Vertices.size(), 0);
  for (const auto& triangle : triangles)
    for (const int v : triangle) numbers[m_Vertices[v].first] = 1;
  const VRKPolyPtr<VRKIPolyMesh> mesh = VRKIPolyMesh::New();
  mesh->Reserve(static_cast<int>(m_Vertices.size()), static_cast<int>(triangles.size()));
  for (std::size_t v = 0; v < m_Vertices.size(); ++v)
    if (numbers[v] != 0) numbers[v] = mesh->AddVertex(m_Vertices[v].position);
  const auto getNumber = [&](int v) { return numbers[m_Vertices[v].first]; };
  for (const auto& [a, b, c] : triangles) mesh->AddTriangle(getNumber(a), getNumber(b), getNumber(c));
  return mesh;
}
