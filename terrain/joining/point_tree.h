#pragma once

#include <vector>

#include "math/vector.h"

// Search tree over points of the plan, which may crowd in one corner of it. May be searched from any number
// of threads.
class PlanPointTree {
 public:
  explicit PlanPointTree(std::vector<VRKMathPoint2D> points);  // counted from 0

  // Calls visit(point) for each one that lies within reach of a segment, and for some beside it.
  template <class Visit>
  void ForEachNear(const VRKMathPoint2D& a, const VRKMathPoint2D& b, double reach, Visit&& visit) const {
    const Strip strip(a, b, reach);
    for (std::size_t i = 0; i < m_Nodes.size();) {
      const Node& node = m_Nodes[i];
      if (!strip.Touches(node)) {
        i = static_cast<std::size_t>(node.next);
        continue;
      }
      ++i;
      for (int place = node.first; place < node.end; ++place)
        if (strip.Touches(m_Points[m_Order[place]])) visit(m_Order[place]);
    }
  }

 private:
  // Nodes stand in depth-first order: the first child follows its parent.
  struct Node {
    VRKMathPoint2D middle;
    VRKMathVector2D half;  // of the box of its points
    int first, end;        // of a leaf: its places in m_Order
    int next;              // the node after the subtree
  };
  // What lies within reach of a segment, and a little more at its ends.
  class Strip {
   public:
    Strip(const VRKMathPoint2D& a, const VRKMathPoint2D& b, double reach)
        : m_Middle(a + (b - a) / 2), m_Half((b - a) / 2), m_Reach(reach), m_Width(reach * m_Half.Norm()) {}
    bool Touches(const Node& node) const { return Touches(node.middle, node.half); }
    bool Touches(const VRKMathPoint2D& p) const { return Touches(p, {}); }

   private:
    bool Touches(const VRKMathPoint2D& middle, const VRKMathVector2D& half) const {
      const VRKMathVector2D way = middle - m_Middle;
      const double x = std::abs(m_Half.x), y = std::abs(m_Half.y);
      return std::abs(way.x) <= x + half.x + m_Reach && std::abs(way.y) <= y + half.y + m_Reach &&
             std::abs(Cross(m_Half, way)) <= x * half.y + y * half.x + m_Width;
    }

    const VRKMathPoint2D m_Middle;
    const VRKMathVector2D m_Half;
    const double m_Reach, m_Width;
  };

  void Build(int first, int end);

  std::vector<VRKMathPoint2D> m_Points;
  std::vector<int> m_Order;  // leaf by leaf
  std::vector<Node> m_Nodes;
};
