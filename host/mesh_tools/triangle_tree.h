#pragma once

#include <algorithm>
#include <array>
#include <span>
#include <vector>

#include "../mesh/mesh.h"

// Search tree over the triangles of a mesh: an unchangeable snapshot whose queries may run on any number of
// threads. Holders ask IsFor before every run and build it anew when the mesh has changed. Building takes
// some 0.3 µs a triangle, a closest point 2 to 10 µs.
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
  // subtree. A leaf is its own subtree. Two nodes share a cache line, which decides the speed on large
  // meshes: hence single precision, rounded outwards.
  struct Node {
    std::array<float, 3> low, high;  // box of the subtree, measured from m_Origin
    int first = 0;                   // place of the subtree's first triangle; the next node's is its end
    int next = 0;                    // the node after the subtree
  };

  void Build(const VRKIPolyMesh& mesh);
  void MeasureBoxes();
  // Calls f with the place of every triangle below the nodes that `enters` accepts.
  template <class Enters, class F>
  void Walk(Enters&& enters, F&& f) const {
    for (std::size_t i = 0; i + 1 < m_Nodes.size();) {
      const Node& node = m_Nodes[i];
      const auto next = static_cast<std::size_t>(node.next);
      if (!enters(node)) {
        i = next;
        continue;
      }
      if (next == ++i)
        for (int place = node.first; place < m_Nodes[i].first; ++place) f(static_cast<std::size_t>(place));
    }
  }

  std::uint64_t m_Stamp;
  VRKMathPoint m_Origin;
  std::vector<int> m_Triangles;                        // leaf by leaf
  std::vector<std::array<VRKMathPoint, 3>> m_Corners;  // likewise
  std::vector<Node> m_Nodes;                           // the last one only ends the lists
};
using VRKPolyPointMeshDistanceAccelerator = VRKPolyTriangleTree;

template <class F>
void VRKPolyTriangleTree::ForEachNear(const VRKMathPlane& plane, F&& f) const {
  const VRKMathVector normal = plane.GetNormal();
  const std::array<double, 3> n{normal.x, normal.y, normal.z};
  const double height = Dot(plane.GetOrigin() - m_Origin, normal);
  const auto isCut = [&](const Node& node) {
    double back = 0, front = 0;  // heights of the box's lowest and highest corner
    for (int c = 0; c < 3; ++c) {
      const double atLow = n[c] * node.low[c], atHigh = n[c] * node.high[c];
      back += std::min(atLow, atHigh);
      front += std::max(atLow, atHigh);
    }
    return back <= height && height <= front;
  };
  Walk(isCut, [&](std::size_t place) { f(m_Triangles[place]); });
}
