#pragma once

#include <span>
#include <vector>

#include "mesh/mesh.h"

// Angles between directions that differ by less, in degrees, are equal: rounding must not choose between two.
inline constexpr double kAngleRounding = 1e-6;

// Triangle normals of a mesh without gaps in its numbering, each computed once, and their smoothed form. A
// triangle without area has the normal of the nearest one with area, across its longest side first; all are
// zero on a mesh without area.
class SmoothedNormals {
 public:
  explicit SmoothedNormals(const VRKIPolyMesh& mesh);

  const VRKMathVector& GetTriangle(int triangle) const { return m_Normals[triangle]; }
  // Mean over the triangle and those of its neighbourhood that lean at most so many degrees against it.
  // `nbExpansions` of the accepted neighbours add their own neighbours as candidates.
  VRKMathVector GetWithNeighbours(int triangle, int nbExpansions, double largestLean = 30) const;
  VRKMathVector GetMean(std::span<const int> triangles) const;  // unit vector; zero for an empty list

 private:
  void FillSlivers();
  int FindNeighbourWithNormal(int triangle) const;

  const VRKIPolyMesh& m_Mesh;
  std::vector<VRKMathVector> m_Normals;  // by triangle number
};
