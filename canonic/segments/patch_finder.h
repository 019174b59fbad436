#pragma once

#include "VRKPolyCanonicTolerances.h"
#include "segments/segment_manager.h"

// What every finder of patches works on: the surface, the limits within which a form counts, and the patches
// found so far. All borrowed.
class VRKPolyPatchFinder {
 public:
  VRKPolyPatchFinder(const VRKPolyCanonicTolerances& tolerances, VRKPolySegmentManager& segments)
      : m_Tolerances(tolerances), m_Segments(segments), m_Data(segments.GetData()) {}

 protected:
  const VRKPolyCanonicTolerances& m_Tolerances;
  VRKPolySegmentManager& m_Segments;
  const VRKPolyCanonicOperData& m_Data;
};
