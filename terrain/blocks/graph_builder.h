#pragma once

#include "VRKPolyRidgeValleyGraph.h"
#include "system/hash_table.h"

// Collects straight pieces by their end positions, then chains them. Vertices at exactly equal positions are
// one; a piece that comes again adds to the types of the first.
class RidgeValleyGraphBuilder {
 public:
  // False for a piece without length.
  bool Add(const VRKMathPoint& a, int meshVertexA, const VRKMathPoint& b, int meshVertexB, int kind,
           int type);
  VRKPolyRidgeValleyGraph Build() &&;

 private:
  using Position = std::array<double, 3>;
  static Position Key(const VRKMathPoint& p) { return {p.x, p.y, p.z}; }

  int GetVertex(const VRKMathPoint& p, int meshVertex, int kind);
  bool IsNode(int vertex) const;
  void FollowChain(int element, std::vector<bool>& isTaken);

  VRKPolyRidgeValleyGraph m_Graph;
  int m_Last = -1;  // vertex that was asked for: the next piece of a path begins there
  VRKHTable_K_D<Position, int> m_VertexAt;
  VRKHTable_K_D<std::array<int, 2>, int> m_ElementBetween;  // smaller vertex first
};
