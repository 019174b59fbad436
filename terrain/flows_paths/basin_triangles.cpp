/*
 * Leads from terrain triangles to their parts, from these to basins, and back to the terrain
 * triangles with parts in the same basins. Init builds the table for the way back, which
 * FindAround needs.
 */
#include "flows_paths/basin_triangles.h"

#include <algorithm>

std::vector<int> BasinTriangles::GetParts(int triangle) const {
  // A triangle without an entry was not divided and is its own only part.
  const auto parts = m_Data.m_SubTriangles.find(triangle);
  return parts != m_Data.m_SubTriangles.end() ? parts->second : std::vector<int>{triangle};
}

HRESULT BasinTriangles::Init() {
  // 0 stays where no terrain triangle claims the part; FindAround skips those.
  m_TerrainTriangle.assign(m_Data.m_TriangleBasins.size(), 0);
  for (const int t : m_Terrain.GetTriangleIterator())
    for (const int part : GetParts(t)) {
      if (part >= static_cast<int>(m_TerrainTriangle.size())) return E_FAIL;
      m_TerrainTriangle[part] = t;
    }
  return m_TerrainTriangle.empty() ? E_FAIL : S_OK;
}

std::vector<int> BasinTriangles::FindAround(std::span<const int> triangles) const {
  std::vector<int> basins, found;
  for (const int t : triangles)
    if (!m_TerrainTriangle.empty() && m_Terrain.IsValidTriangle(t))
      for (const int part : GetParts(t))
        if (part < static_cast<int>(m_TerrainTriangle.size()))  // not added to the terrain since
          basins.push_back(m_Data.m_TriangleBasins[part]);
  std::sort(basins.begin(), basins.end());
  // Triangles often share a basin; each basin is walked once.
  basins.erase(std::unique(basins.begin(), basins.end()), basins.end());
  for (const int basin : basins)
    if (const auto cell = m_Data.m_Cells.find(basin); cell != m_Data.m_Cells.end())
      for (const int part : cell->second.m_Triangles)
        if (m_TerrainTriangle[part] != 0) found.push_back(m_TerrainTriangle[part]);
  std::sort(found.begin(), found.end());
  found.erase(std::unique(found.begin(), found.end()), found.end());
  return found;
}
