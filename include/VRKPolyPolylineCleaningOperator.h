#pragma once

#include <memory>
#include <vector>

#include "../host/mesh/mesh.h"

// Lays a line of points vertically onto a terrain and thins it: where several in a row fall into one triangle
// only the first and the last stay. Points beside the terrain are dropped.
//
//   auto cleaning = VRKPolyPolylineCleaningOperator::CreateInstance(terrain, points, tolerance);
//   std::vector<VRKMathPoint> draped;
//   if (cleaning->Run(draped) < 0) …   // no point lies over the terrain
class VRK_EXPORT VRKPolyPolylineCleaningOperator {
 public:
  // Keeps terrain and points by address.
  static std::unique_ptr<VRKPolyPolylineCleaningOperator> CreateInstance(
      const VRKIPolyMesh& terrain, const std::vector<VRKMathPoint>& points, const VRKTolerance& tolerance);
  virtual ~VRKPolyPolylineCleaningOperator() = default;

  // Makes Run fail when more than two points stay in one triangle: so it does for most lines that come back
  // to a triangle which they have left.
  virtual void EnableResultCheck() = 0;
  virtual HRESULT Run(std::vector<VRKMathPoint>& draped) = 0;  // replaces the list, on success only
};
