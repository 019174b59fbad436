#pragma once

#include "../host/mesh/body.h"
#include "../host/system/export.h"

// Makes a body anew with a face for each flat region, whose vertices all carry the exact normal of its plane,
// so that it is shaded flat up to its edges. What is not flat keeps normals from the mesh.
//
//   const VRKPolyBody sharp = VRKPolyBodyNormalFitter().Run(body);
class VRK_EXPORT VRKPolyBodyNormalFitter {
 public:
  // Between the triangles of a plane; 1.
  void SetFittingTolerance(double degrees) { m_FittingTolerance = degrees; }
  // Regions of at most so many triangles go into one remaining face per given face; 0.
  void SetMinimumTriangles(unsigned int count) { m_MinimumTriangles = count; }

  // Every triangle of the given faces stands in one new face. Edges and vertices are left out.
  VRKPolyBody Run(const VRKPolyBody& body) const;

 private:
  double m_FittingTolerance = 1;
  unsigned int m_MinimumTriangles = 0;
};
