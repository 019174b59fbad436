#pragma once

#include <vector>

#include "mesh/mesh.h"

// The surface round a vertex, over one or more rings of neighbours.
struct Surroundings {
  Surroundings(const VRKIPolySurface& mesh, int vertex, int nbRings);

  std::vector<VRKMathPoint> points;  // of the vertices, its own first
  VRKMathVector normal;              // the mean one of the triangles
  double smallestCosine = 1;         // between it and theirs; small at an edge, 1 on a plane
};
