/*
 * Computes areas, volumes, closedness and the Euler number straight from triangle corners. The
 * volume functions and IsClosed take bare positions, which GetTriangles extracts from a whole mesh
 * or from chosen triangles; the plan area and the Euler number start from the mesh itself.
 */
#include "support/measures.h"

#include <algorithm>
#include <cmath>
#include <map>
#include <set>

namespace support {

using Triangle = std::array<VRKMathPoint, 3>;

Triangles GetTriangles(const VRKIPolyMesh& mesh) {
  Triangles triangles;
  for (const int t : mesh.GetTriangleIterator()) triangles.push_back(mesh.GetTrianglePositions(t));
  return triangles;
}

Triangles GetTriangles(const VRKIPolyMesh& mesh, std::span<const int> numbers) {
  Triangles triangles;
  for (const int t : numbers) triangles.push_back(mesh.GetTrianglePositions(t));
  return triangles;
}

double PlanArea(const VRKIPolyMesh& mesh) {
  double area = 0;
  for (const auto& [a, b, c] : GetTriangles(mesh)) area += std::abs(Cross(b - a, c - a).z) / 2;
  return area;
}

double OutlineArea(std::span<const VRKMathPoint2D> outline) {
  double area = 0;
  // Signed triangles of a fan from the first corner: what they cover outside a hollow outline
  // cancels out. Fewer than three corners give 0.
  for (std::size_t i = 1; i + 1 < outline.size(); ++i)
    area += Cross(outline[i] - outline[0], outline[i + 1] - outline[0]) / 2;
  return area;
}

int EulerNumber(const VRKIPolyMesh& mesh) {
  std::set<std::pair<int, int>> edges;
  std::set<int> vertices;
  for (const int t : mesh.GetTriangleIterator()) {
    const auto corners = mesh.GetTriangle(t);
    for (int k = 0; k < 3; ++k) edges.insert(std::minmax(corners[k], corners[(k + 1) % 3]));
    vertices.insert(corners.begin(), corners.end());
  }
  return static_cast<int>(vertices.size()) - static_cast<int>(edges.size()) + mesh.GetNbTriangles();
}

bool IsClosed(std::span<const Triangle> triangles) {
  std::map<std::pair<VRKMathPoint, VRKMathPoint>, int> balance;
  for (const Triangle& t : triangles)
    for (int k = 0; k < 3; ++k) {
      const VRKMathPoint &a = t[k], &b = t[(k + 1) % 3];
      // Two neighbours that are turned alike run along their common side in opposite ways and
      // cancel. Sides match by exact position, so corners that differ in the last digit count as
      // open.
      balance[std::minmax(a, b)] += a < b ? 1 : -1;
    }
  return std::all_of(balance.begin(), balance.end(), [](const auto& side) { return side.second == 0; });
}

double EnclosedVolume(std::span<const Triangle> triangles) {
  double volume = 0;
  for (const auto& [a, b, c] : triangles) {
    // A corner of the mesh as origin keeps the products small, and the rounding with them, for a
    // shape far from zero.
    const VRKMathPoint& origin = triangles[0][0];
    volume += Dot(a - origin, Cross(b - origin, c - origin)) / 6;
  }
  return volume;
}

double VolumeBelow(std::span<const Triangle> terrain, double level) {
  double volume = 0;
  for (const auto& [a, b, c] : terrain) {
    std::array<double, 3> depths{level - a.z, level - b.z, level - c.z};
    std::sort(depths.begin(), depths.end(), std::greater<>());
    const auto [d0, d1, d2] = depths;
    double mean = 0;  // of the depth, 0 above the level
    // The deepest corner comes first. Where the level cuts the triangle only the wet part counts:
    // depths 1, -1 and -1 leave a quarter of it under a mean depth of 1/3, which makes 1/12.
    if (d2 >= 0)
      mean = (d0 + d1 + d2) / 3;
    else if (d1 > 0)
      mean = (d0 + d1 + d2) / 3 - d2 * d2 * d2 / (3 * (d0 - d2) * (d1 - d2));
    else if (d0 > 0)
      mean = d0 * d0 * d0 / (3 * (d0 - d1) * (d0 - d2));
    volume += mean * std::abs(Cross(b - a, c - a).z) / 2;
  }
  return volume;
}

}  // namespace support
