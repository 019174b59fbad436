/*
 * Splits the points by count rather than by space, so that a crowd in one corner makes the tree no
 * deeper. Each node is stored before its children, so a search runs through the list once, without
 * a stack, and skips subtrees by their next.
 */
#include "joining/point_tree.h"

#include <numeric>

#include "math/box.h"

PlanPointTree::PlanPointTree(std::vector<VRKMathPoint2D> points)
    : m_Points(std::move(points)), m_Order(m_Points.size()) {
  std::iota(m_Order.begin(), m_Order.end(), 0);
  if (!m_Order.empty()) Build(0, static_cast<int>(m_Order.size()));
}

void PlanPointTree::Build(int first, int end) {
  constexpr int kMostInLeaf = 8;
  VRKMathBox2D box;
  for (int place = first; place < end; ++place) box.AddInside(m_Points[m_Order[place]]);
  const VRKMathVector2D half = (box.GetHighLimit() - box.GetLowLimit()) / 2;
  const std::size_t node = m_Nodes.size();
  m_Nodes.push_back({box.GetLowLimit() + half, half, first, end, 0});
  // Of 9 points, 4 go to the first child and 5 to the second.
  if (end - first > kMostInLeaf) {
    const int middle = first + (end - first) / 2;
    const bool isWide = half.x > half.y;
    std::nth_element(
        m_Order.begin() + first, m_Order.begin() + middle, m_Order.begin() + end,
        [&](int a, int b) { return isWide ? m_Points[a].x < m_Points[b].x : m_Points[a].y < m_Points[b].y; });
    // Emptied, so that a search visits these points in the leaves only.
    m_Nodes[node].end = first;
    Build(first, middle);
    Build(middle, end);
  }
  // By index, since the children's nodes may have moved the vector's memory.
  m_Nodes[node].next = static_cast<int>(m_Nodes.size());
}
