#pragma once

#include <array>
#include <memory>
#include <vector>

#include "../host/mesh/mesh.h"

// Finds, among segments between vertices of a mesh, the one that comes closest in space to the line through
// two points: to the whole line, not only to the part between them.
//
//   auto closest = VRKPolyWatershedClosestSegmentOpe::CreateInstance(mesh, {{1, 2}, {2, 3}});
//   VRKPolyWatershedClosestSegmentOpe::ClosestSegment_t answer;
//   closest->Run({from, to}, answer);   // answer.Point on the segment answer.Segment
class VRK_EXPORT VRKPolyWatershedClosestSegmentOpe {
 public:
  struct ClosestSegment_t {
    VRKMathPoint Point;            // of the segment, nearest to the line
    std::array<int, 2> Segment{};  // as listed
    // Where the segment's own line comes nearest: 0 at its second vertex, 1 at its first; beyond them the
    // point is that end.
    double Parameter = 0;
  };

  // Keeps the mesh by address.
  static std::unique_ptr<VRKPolyWatershedClosestSegmentOpe> CreateInstance(
      const VRKIPolyMesh& mesh, std::vector<std::array<int, 2>> segments);
  virtual ~VRKPolyWatershedClosestSegmentOpe() = default;

  // Of equally close segments the first one. An empty list leaves the answer alone.
  virtual HRESULT Run(const std::array<VRKMathPoint, 2>& query, ClosestSegment_t& answer) const = 0;
};
