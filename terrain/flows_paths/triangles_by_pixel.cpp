#include "flows_paths/triangles_by_pixel.h"

#include <algorithm>
#include <cmath>
#include <numeric>

VRKMathBox GetBoxOfTriangles(const VRKIPolyMesh& terrain) {
  VRKMathBox box;
  for (const int t : terrain.GetTriangleIterator())
    for (const VRKMathPoint& corner : terrain.GetTrianglePositions(t)) box.AddInside(corner);
  return box;
}

TrianglesByPixel::TrianglesByPixel(const VRKIPolyMesh& terrain, const VRKTolerance& tolerance) {
  const VRKMathBox box = GetBoxOfTriangles(terrain);
  const VRKMathVector extent = box.GetHighLimit() - box.GetLowLimit();
  if (!(extent.x > 0 && extent.y > 0)) return;
  // Square, also on a long strip, where a triangle would else touch hundreds; no row has more than the list.
  const double count = terrain.GetNbTriangles();
  m_Size = std::max(std::sqrt(extent.x) * std::sqrt(extent.y / count), std::max(extent.x, extent.y) / count);
  m_X = box.GetLowLimit().x;
  m_Y = box.GetLowLimit().y;
  m_NbColumns = static_cast<int>(std::ceil(extent.x / m_Size));
  m_NbRows = static_cast<int>(std::ceil(extent.y / m_Size));

  m_Raster.emplace(m_X, m_Y, m_Size, m_Size, m_NbColumns, m_NbRows, tolerance);
  const auto forEachEntry = [&](auto&& body) {
    for (const int t : terrain.GetTriangleIterator()) {
      const auto [a, b, c] = terrain.GetTrianglePositions(t);
      m_Raster
          ->GetPixelsImpactedByTriangle(VRKMathPoint2D{a.x, a.y}, VRKMathPoint2D{b.x, b.y},
                                        VRKMathPoint2D{c.x, c.y})
          .ForEach([&](int column, int row) { body(row * m_NbColumns + column, t); });
    }
  };
  m_Starts.assign(static_cast<std::size_t>(m_NbColumns) * m_NbRows + 1, 0);
  forEachEntry([&](int pixel, int) { ++m_Starts[pixel]; });
  std::partial_sum(m_Starts.begin(), m_Starts.end(), m_Starts.begin());
  m_Triangles.resize(static_cast<std::size_t>(m_Starts.back()));
  // Filled from the end of each pixel's part, which leaves its start in the table.
  forEachEntry([&](int pixel, int t) { m_Triangles[--m_Starts[pixel]] = t; });
  for (std::size_t pixel = 0; pixel + 1 < m_Starts.size(); ++pixel)
    std::reverse(m_Triangles.begin() + m_Starts[pixel], m_Triangles.begin() + m_Starts[pixel + 1]);
}

std::span<const int> TrianglesByPixel::GetTrianglesNear(const VRKMathPoint2D& p) const {
  if (m_Triangles.empty()) return {};
  const auto place = [](double coordinate, int count) {
    return static_cast<int>(std::min(std::max(0.0, coordinate), count - 1.0));  // 0 for NaN too
  };
  return GetTrianglesOfPixel(place((p.y - m_Y) / m_Size, m_NbRows) * m_NbColumns +
                             place((p.x - m_X) / m_Size, m_NbColumns));
}
