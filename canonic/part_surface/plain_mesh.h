#pragma once

#include <vector>

#include "mesh/mesh.h"

// A copy whose triangles face the same side as their neighbours, with the same numbers. Null when they do so
// already, or cannot.
VRKPolyPtr<VRKIPolyMesh> TurnAlike(const VRKIPolyMesh& mesh);

// A mesh without the corners that say nothing about forms: those inside flat spots, in the middle of straight
// edges and beside another one at the same place. Refined and repaired meshes have many of them. On an edge
// across a curve they lie off its form, and the triangles that they make tell neither size nor turn of its
// facets. Those between opposite rounds stay (opposite_rounds.h). All triangles are turned alike.
class PlainMesh {
 public:
  // With the standard deviation of its corners by noise, beside their rounding.
  explicit PlainMesh(const VRKIPolyMesh& given, double deviation = 0);

  const VRKIPolyMesh* GetMesh() const { return m_Plain.get(); }  // null when the given one is as plain
  // In whose place a triangle of the given mesh lies; 0 = none.
  int GetPlainTriangle(int triangle) const { return m_PlainOf[triangle]; }
  // Whether no other triangle of the given mesh lies in the same plain one.
  bool IsAlone(int triangle) const {
    const int plain = m_Plain ? m_PlainOf[triangle] : 0;
    return plain == 0 || m_Covered[plain].Size() == 1;
  }
  // The triangles of the given mesh in the place of these.
  VRKRawCollint GetTriangles(const VRKRawCollint& plain) const;

 private:
  VRKPolyPtr<VRKIPolyMesh> m_Plain;
  std::vector<int> m_PlainOf;            // by triangle of the given mesh
  std::vector<VRKRawCollint> m_Covered;  // by plain triangle, those of the given mesh
};
