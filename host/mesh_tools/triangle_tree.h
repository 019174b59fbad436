#pragma once

#include <array>
#include <span>
#include <vector>

#include "mesh/mesh.h"

// Search tree over the triangles of a mesh: an unchangeable snapshot whose queries may run on any number of
// threads. Holders ask IsFor before every run and build it anew when the mesh has changed. Building takes
// some 0.4 µs a triangle, a closest point 2 to 8 µs.
class VRK_EXPORT VRKPolyTriangleTree {
 public:
  struct Closest {
    int triangle = 0;
    double distance = -1;
    VRKMathPoint point;
    std::array<double, 3> weights{};  // in corner order, sum 1
  };
  struct Hit {
    int triangle;
    VRKMathPoint point;
  };

  explicit VRKPolyTriangleTree(const VRKIPolyMesh& mesh);
  VRKPolyTriangleTree(const VRKIPolyMesh& mesh, std::span<const int> triangles);
  bool IsFor(const VRKIPolyMesh& mesh) const {
    return m_Stamp == mesh.GetStamp();
  }  // same mesh, not edited since

  // Of equally near triangles the lowest number; triangle 0 for an empty tree or a point that is not finite.
  Closest GetClosest(const VRKMathPoint& p) const;
  // Where the whole vertical line through (x, y) meets the mesh, by increasing height. No line slips between
  // two neighbours; vertical triangles are never hit.
  std::vector<Hit> GetVerticalHits(double x, double y) const;
  // Calls f with every triangle that the plane may cut, and some beside it.
  template <class F>
  void ForEachNear(const VRKMathPlane& plane, F&& f) const;

 private:
  // Nodes stand in depth-first order: the first child follows its parent, the second one the first one's
  // subtree.
  struct Node {
    VRKMathBox box;
    int first = 0, count = 0;  // places of a leaf's triangles; count 0 = inner node
    int next = 0;              // the node after this one's subtree
  };

  void Build(const VRKIPolyMesh& mesh);
  // Calls f with the place of every triangle below the nodes that `enters` accepts.
  template <class Enters, class F>
  void Walk(Enters&& enters, F&& f) const {
    for (std::size_t i = 0; i < m_Nodes.size();) {
      const Node& node = m_Nodes[i];
      const bool isEntered = enters(node.box);
      if (isEntered)
        for (int place = node.first; place < node.first + node.count; ++place)
          f(static_cast<std::size_t>(place));
      i = isEntered ? i + 1 : static_cast<std::size_t>(node.next);
    }
  }

  std::uint64_t m_Stamp;
  std::vector<int> m_Triangles;                        // leaf by leaf
  std::vector<std::array<VRKMathPoint, 3>> m_Corners;  // likewise
  std::vector<Node> m_Nodes;
};
using VRKPolyPointMeshDistanceAccelerator = VRKPolyTriangleTree;

template <class F>
void VRKPolyTriangleTree::ForEachNear(const VRKMathPlane& plane, F&& f) const {
  Walk([&](const VRKMathBox& box) { return box.IsIntersecting(plane); },
       [&](std::size_t place) { f(m_Triangles[place]); });
}
