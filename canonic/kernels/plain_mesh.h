#pragma once

#include <vector>

#include "mesh/mesh.h"

// A mesh without the corners that say nothing about forms: those inside flat spots, in the middle of straight
// edges and beside another one at the same place. Refined and repaired meshes have many of them. On an edge
// across a curve they lie off its form, and the triangles that they make tell neither size nor turn of its
// facets. Triangles that were turned over face the same side as their neighbours.
class PlainMesh {
 public:
  explicit PlainMesh(const VRKIPolyMesh& given);

  const VRKIPolyMesh* GetMesh() const { return m_Plain.get(); }  // null when the given one is as plain
  // That lies where the middle of a triangle of the given mesh lies; 0 = none.
  int GetPlainTriangle(const VRKIPolyMesh& mesh, int triangle) const;
  // The same of all, by triangle. Those that lie in no plain one get the closest.
  std::vector<int> GetPlainTriangles(const VRKIPolyMesh& mesh) const;
  // The triangles of the given mesh in the flat spots that these cover for the most part.
  VRKRawCollint GetTriangles(const VRKRawCollint& plain) const;

 private:
  VRKPolyPtr<VRKIPolyMesh> m_Plain;
  // By triangle, its flat spot from 1; and by spot its triangles.
  std::vector<int> m_SpotOf, m_SpotOfPlain;
  std::vector<VRKRawCollint> m_Spots, m_PlainSpots;
};
