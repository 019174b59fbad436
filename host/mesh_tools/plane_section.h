#pragma once

#include <memory>
#include <vector>

#include "triangle_tree.h"

// Cuts a mesh with planes. A vertex lies above a plane when its height is at least 0, else below: one rule
// for all triangles, so sections are complete also through vertices and along edges, and closed on closed
// bodies, each by itself where they touch. What lies above is on the left of a wire seen from outside. One
// object serves many planes and keeps its search tree while the mesh stays; each thread takes a copy.
class VRK_EXPORT VRKPolyPlaneMeshIntersector {
 public:
  struct Point {
    VRKMathPoint position;
    int vertex1, vertex2;  // on vertex1 (vertex2 = 0), or on the edge vertex1 < vertex2
  };
  struct Wire {
    std::vector<Point> points;
    bool closed;  // the first point is not repeated
  };
  std::vector<Wire> Intersect(const VRKMathPlane& plane, const VRKIPolyMesh& mesh);  // empty = no cut
  void Prepare(const VRKIPolyMesh& mesh);  // makes the tree before the first cut, for copies to share

 private:
  std::shared_ptr<const VRKPolyTriangleTree> m_Tree;
  std::vector<int> m_LastCut;  // by triangle: the number of the last plane whose wires pass it
  int m_NbCuts = 0;
};
