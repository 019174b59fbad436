#pragma once

#include <unordered_map>

#include "triangle_walk.h"

// The triangles on one side that more than two of them share, as where bodies touch: which goes on to which
// on the same body. Round the side, triangles that run along it one way begin a body and the others end one.
// So they pair up as brackets do, innermost first.
//
//   const VRKTrianglesBeside others(mesh, triangle, side);  // two or more
//   const int next = VRKSharedSide(mesh, triangle, side, others).GetNext(triangle);
class VRK_EXPORT VRKSharedSide {
 public:
  VRKSharedSide(const VRKIPolyMesh& mesh, int triangle, int side, const VRKTrianglesBeside& others);

  int GetNext(int triangle) const;  // 0 for an odd one
  // No body stands within another, and no triangle is odd: so it is where whole bodies touch, but not where
  // sheets cross or fold.
  bool IsBetweenBodies() const { return m_IsBetweenBodies; }

 private:
  std::unordered_map<int, int> m_Next;  // by triangle
  bool m_IsBetweenBodies = true;
};
