#pragma once

#include "VRKPolyWatershedSegmentationData.h"

// Leads from the triangles of a terrain to its basins and back: those of the segmentation are parts of them.
class BasinTriangles {
 public:
  BasinTriangles(const VRKIPolyMesh& terrain, const VRKPolyWatershedSegmentationData_t& data)  // kept
      : m_Terrain(terrain), m_Data(data) {}

  HRESULT Init();  // fails for the record of another terrain
  // The triangles of the terrain that have parts in the basins of the given ones; increasing. None before
  // Init.
  std::vector<int> FindAround(std::span<const int> triangles) const;

 private:
  std::vector<int> GetParts(int triangle) const;

  const VRKIPolyMesh& m_Terrain;
  const VRKPolyWatershedSegmentationData_t& m_Data;
  std::vector<int> m_TerrainTriangle;  // by triangle of the segmentation: the one that it is a part of
};
