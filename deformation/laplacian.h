#pragma once

#include <vector>

#include "mesh/mesh.h"

// The vertices around a vertex and their pull on it: the nearer, the stronger.
struct WeightedNeighbors {
  VRKRawCollint vertices;
  std::vector<double> weights;  // 1 / (distance + 0.001), in the order of the vertices
  double sum = 0;

  // What a row of the Laplacian is divided by. A row multiplied by it again is symmetric to the others.
  double GetDivisor() const { return sum + 0.001; }
  void Read(const VRKIPolyMesh& mesh, int vertex);
};
