#pragma once

#include "VRKPolyWatershedSegmentationData.h"
#include "blocks/drop_path.h"
#include "system/hash_table.h"

// A drop path that keeps to the basin where it starts. The walk's context is the id of that basin, −1 for
// none.
class VRKPolyDropPathInBasinOperatorImpl final : public VRKPolyDropPathOnTerrainOperatorImpl {
 public:
  // The mesh has the tilted heights of the record.
  VRKPolyDropPathInBasinOperatorImpl(const VRKPolyPtr<VRKIPolyMesh>& tiltedMesh,
                                     const VRKTolerance& tolerance,
                                     const VRKPolyWatershedSegmentationData_t& data)
      : VRKPolyDropPathOnTerrainOperatorImpl(*tiltedMesh, tolerance),
        m_TiltedMesh(tiltedMesh),
        m_Data(data) {}

  HRESULT InitInternal() override;
  int GetContext(const PointPos& start) const override;
  // Cuts the detours out of a path that comes back to a vertex or an edge where it has been.
  void RemoveLoops(std::vector<PathElem>& path) const;

 private:
  HRESULT GetSlopeAtVertex(int vertex, const Walk& walk, Slope& slope) const override;
  HRESULT RunInternal(Walk& walk) const override;
  bool IsFollowed(const std::pair<int, int>& edge, int flag) const override;

  int GetBasin(int triangle) const;

  const VRKPolyPtr<VRKIPolyMesh> m_TiltedMesh;  // kept alive
  const VRKPolyWatershedSegmentationData_t& m_Data;
  VRKHTable_K_D<std::pair<int, int>, bool> m_BoundaryEdges;  // on the watershed lines
  std::vector<bool> m_IsBoundaryVertex;                      // by vertex
};
