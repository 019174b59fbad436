#include "flows_paths/triangles_by_pixel.h"

#include <algorithm>
#include <cmath>
#include <numeric>

#include "system/parallel_collect.h"

namespace {

// Also those a little beside it: a point that lies next to a triangle may be moved onto it.
std::vector<int> FindTrianglesNear(const VRKMathBox2D& box, const VRKIPolyMesh& terrain) {
  constexpr double kMargin = 0.01;  // of the triangle's size
  const VRKMathPoint2D low = box.GetLowLimit(), high = box.GetHighLimit();
  return VRKParallelCollect<int>(1, terrain.GetMaxTriangleIndex() + 1, [&](int t, std::vector<int>& found) {
    if (!terrain.IsValidTriangle(t)) return;
    const auto [a, b, c] = terrain.GetTrianglePositions(t);
    const auto [left, right] = std::minmax({a.x, b.x, c.x});
    const auto [bottom, top] = std::minmax({a.y, b.y, c.y});
    const double margin = kMargin * std::max(right - left, top - bottom);
    if (left - margin <= high.x && right + margin >= low.x && bottom - margin <= high.y &&
        top + margin >= low.y)
      found.push_back(t);
  });
}

}  // namespace

TrianglesByPixel::TrianglesByPixel(const VRKIPolyMesh& terrain, const VRKMathBox2D& box,
                                   const VRKTolerance& tolerance) {
  constexpr double kRounding = 1e-13;  // of the coordinates
  const std::vector<int> triangles = FindTrianglesNear(box, terrain);
  const VRKMathBox covered = GetBoxOfFacets(terrain, triangles);
  const VRKMathPoint high = covered.GetHighLimit();
  m_Low = covered.GetLowLimit();
  m_Rounding =
      kRounding * std::max({std::abs(m_Low.x), std::abs(m_Low.y), std::abs(high.x), std::abs(high.y)});
  const VRKMathVector extent = high - m_Low;
  if (!(extent.x > 0 && extent.y > 0)) return;
  // Square, also on a long strip, where a triangle would else touch hundreds; no row has more than the list.
  const double count = static_cast<double>(triangles.size());
  m_Size = std::max(std::sqrt(extent.x) * std::sqrt(extent.y / count), std::max(extent.x, extent.y) / count);
  m_NbColumns = static_cast<int>(std::ceil(extent.x / m_Size));
  m_NbRows = static_cast<int>(std::ceil(extent.y / m_Size));

  m_Raster.emplace(m_Low.x, m_Low.y, m_Size, m_Size, m_NbColumns, m_NbRows, tolerance);
  const auto forEachEntry = [&](auto&& body) {
    for (const int t : triangles) {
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
  return GetTrianglesOfPixel(place((p.y - m_Low.y) / m_Size, m_NbRows) * m_NbColumns +
                             place((p.x - m_Low.x) / m_Size, m_NbColumns));
}
