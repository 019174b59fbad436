#pragma once

#include <span>
#include <vector>

#include "mesh/mesh.h"

// The triangles of a terrain by the pixels of a grid that they touch, seen from above. There are about as
// many pixels as triangles, so that a point need be tried in a few triangles only.
class TrianglesByPixel {
 public:
  TrianglesByPixel(const VRKIPolyMesh& terrain, const VRKTolerance& tolerance);

  bool IsEmpty() const { return m_Triangles.empty(); }  // so it is on a terrain without extent in x or y
  // Of the pixel that holds the point, or the nearest one: increasing numbers.
  std::span<const int> GetTrianglesNear(const VRKMathPoint2D& p) const;

 private:
  double m_X = 0, m_Y = 0, m_Width = 0, m_Height = 0;
  int m_NbColumns = 0, m_NbRows = 0;
  std::vector<int> m_Starts;  // by pixel, row by row: its first place in the list; one more entry ends it
  std::vector<int> m_Triangles;
};
