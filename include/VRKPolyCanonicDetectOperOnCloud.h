#pragma once

#include <span>
#include <vector>

#include "../host/math/plane.h"
#include "../host/system/export.h"
#include "../host/system/status.h"

// Finds the flat regions of a point cloud: planes are fitted to the leaves of an octree and grow from leaf to
// leaf. Needs neither normals nor a mesh; a million points take about a second.
//
//   VRKPolyCanonicDetectOperOnCloud detection(points);
//   detection.SetToleranceOnVertices(0.05);
//   if (detection.Run() >= 0)
//     for (int i = 1; i <= detection.GetNbOfPlanes(); ++i) detection.GetPlane(i, plane, numbers);
class VRK_EXPORT VRKPolyCanonicDetectOperOnCloud {
 public:
  explicit VRKPolyCanonicDetectOperOnCloud(std::span<const VRKMathPoint> points)
      : m_Points(points) {}  // borrowed

  void SetToleranceOnVertices(double tolerance) { m_Tolerance = tolerance; }  // distance from the plane; 0.1

  void SetPlaneSurfDetection(bool) {}  // planes are all it looks for

  HRESULT Run();  // E_FAIL when no leaf is flat

  // Planes with at least a hundredth of the points of the largest one, in the order in which the octree meets
  // them. A point where two planes meet may belong to both.
  int GetNbOfPlanes() const { return static_cast<int>(m_Planes.size()); }
  // Points count from 1. The outputs stay for a plane that does not exist.
  void GetPlane(int i, VRKMathPlane& plane, VRKRawCollint& points) const;

 private:
  struct Region {
    VRKMathPlane plane;
    VRKRawCollint points;
  };

  std::span<const VRKMathPoint> m_Points;
  double m_Tolerance = 0.1;
  std::vector<Region> m_Planes;
};
