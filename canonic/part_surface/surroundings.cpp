/*
 * Gathers the vertices round one vertex ring by ring, then derives a mean normal and how far the
 * triangles' own normals stray from it.
 */
#include "part_surface/surroundings.h"

#include <algorithm>

#include "mesh/facet_geometry.h"

Surroundings::Surroundings(const VRKIPolySurface& mesh, int vertex, int nbRings) {
  VRKRawCollint vertices{vertex}, next;
  std::vector<VRKMathVector> normals;
  for (int ring = 0; ring < nbRings; ++ring) {
    // Walks a copy, as the list grows inside the loop. Inner vertices are walked again in later
    // rings: with two rings a triangle at the centre counts four times, so the mean leans towards
    // the middle.
    for (const int from : VRKRawCollint(vertices)) {
      next.RemoveAll();
      mesh.GetVertexNeighborsOfVertex(from, next);
      vertices.Append(next);
      for (const int facet : mesh.GetFacetNeighborsOfVertex(from))
        normals.push_back(VRKFacetNormal(mesh.GetTrianglePositions(facet)));
    }
    vertices.RemoveDuplicates();
  }
  for (const int other : vertices) points.push_back(mesh.GetVertexPosition(other));
  for (const VRKMathVector& one : normals) normal += one;
  normal.Normalize();
  for (const VRKMathVector& one : normals) smallestCosine = std::min(smallestCosine, Dot(one, normal));
}
