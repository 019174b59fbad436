#pragma once

#include <memory>
#include <vector>

#include "VRKPolyDropPathOnTerrainOperator.h"

// Gives the points of an alignment, a road or a pipe, their places on a terrain seen from above, and joins
// them to a path as drop-path operators make it. Points keep their coordinates. Neighbouring points must lie
// on one side of a triangle, or one of them inside a side and the other elsewhere in the triangle. Those of a
// line do, with its crossings, once VRKPolyPolylineMeshInserterOperator has inserted it: GetInsertedPoints of
// VRKPolyWatershedContributionsOperator lists them. Heights only tell the foot of a vertical wall from its
// top; where they do not, as on a map, the line runs at the foot.
//
//   auto projector = VRKPolyWatershedAlignmentProjector::CreateInstance(terrain, tolerance);
//   std::vector<VRKPolyDropPathOnTerrainOperator::PathElem_t> path;
//   if (projector->Init() < 0 || projector->Run(points, path) < 0) …
class VRK_EXPORT VRKPolyWatershedAlignmentProjector {
 public:
  // Keeps the mesh by address.
  static std::unique_ptr<VRKPolyWatershedAlignmentProjector> CreateInstance(const VRKIPolyMesh& mesh,
                                                                            const VRKTolerance& tolerance);
  virtual ~VRKPolyWatershedAlignmentProjector() = default;

  virtual HRESULT Init() = 0;  // before the first Run; fails on a terrain without extent
  // Appends one step per pair of points. Fails, and appends nothing, when a point lies off the terrain or two
  // neighbours do not lie as said above.
  virtual HRESULT Run(const std::vector<VRKMathPoint>& points,
                      std::vector<VRKPolyDropPathOnTerrainOperator::PathElem_t>& path) const = 0;
};
