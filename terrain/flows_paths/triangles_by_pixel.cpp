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
  const double side = std::ceil(std::sqrt(terrain.GetNbTriangles()));
  m_Width = extent.x / side;
  m_Height = extent.y / side;
  if (!(m_Width > 0 && m_Height > 0)) return;
  m_X = box.GetLowLimit().x;
  m_Y = box.GetLowLimit().y;
  m_NbColumns = static_cast<int>(std::ceil(extent.x / m_Width));
  m_NbRows = static_cast<int>(std::ceil(extent.y / m_Height));

  m_Raster.emplace(m_X, m_Y, m_Width, m_Height, m_NbColumns, m_NbRows, tolerance);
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
  return GetTrianglesOfPixel(place((p.y - m_Y) / m_Height, m_NbRows) * m_NbColumns +
                             place((p.x - m_X) / m_Width, m_NbColumns));
}
