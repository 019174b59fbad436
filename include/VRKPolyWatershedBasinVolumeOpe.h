#pragma once

#include "VRKPolyWatershedSegmentationData.h"

// The water that a basin holds when it is filled up to its lowest saddle, as triangles: its level surface, or
// the whole body. A basin without neighbours is filled to its depth. At the terrain's border the water stands
// against the edge as against a wall, so a lake there may be larger than a real one. Natural ground has many
// puddles: merge its basins first (VRKPolyBasinMergerOperator).
//
//   auto lake = VRKPolyWatershedBasinVolumeOpe::CreateInstance(basins, *watershed->GetMesh());
//   std::vector<VRKPolyWatershedBasinVolumeOpe::Triangle_t> body;
//   if (lake->ComputeBasinVolume(basin.m_Id, body, VRKPolyWatershedBasinVolumeOpe::kBody) < 0) …
class VRK_EXPORT VRKPolyWatershedBasinVolumeOpe {
 public:
  using Triangle_t = std::array<VRKMathPoint, 3>;
  // The surface covers its islands too: each comes back as a polygon of its own over the first one, turned
  // clockwise, so that signed areas add up to what is wet. The body is closed and turned outwards.
  static constexpr int kSurface = 0, kBody = 1;

  // Keeps both by address. The mesh is that of the segmentation operator, not its input.
  static std::unique_ptr<VRKPolyWatershedBasinVolumeOpe> CreateInstance(
      const VRKPolyWatershedSegmentationData_t& data, const VRKIPolyMesh& mesh);
  virtual ~VRKPolyWatershedBasinVolumeOpe() = default;

  virtual HRESULT Init() { return S_OK; }
  // Appends to the list; fails for an unknown basin or mode. A basin that is dry has no triangles.
  virtual HRESULT ComputeBasinVolume(int basin, std::vector<Triangle_t>& triangles, int mode) const = 0;
};
