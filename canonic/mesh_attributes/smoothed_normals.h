#pragma once

#include <span>
#include <vector>

#include "mesh/mesh.h"

// Triangle normals of a mesh without gaps in its numbering, each computed once, and their smoothed form.
class SmoothedNormals {
 public:
  explicit SmoothedNormals(const VRKIPolyMesh& mesh);

  const VRKMathVector& GetTriangle(int triangle) const { return m_Normals[triangle]; }
  // Mean over the triangle and those of its neighbourhood that lean at most 30 degrees against it.
  // `nbExpansions` of the accepted neighbours add their own neighbours as candidates.
  VRKMathVector GetWithNeighbours(int triangle, int nbExpansions) const;
  VRKMathVector GetMean(std::span<const int> triangles) const;  // unit vector; zero for an empty list

 private:
  const VRKIPolyMesh& m_Mesh;
  std::vector<VRKMathVector> m_Normals;  // by triangle number
};
