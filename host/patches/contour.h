#pragma once

#include <array>
#include <vector>

#include "../system/export.h"
#include "../system/raw_coll.h"

// The border of a set of triangles, as closed loops with the set on their left.
//
//   contour.Clear();
//   for each triangle: contour.AddBar(a, b, across ab), (b, c, …), (c, a, …);
//   contour.UpdateLoops();
//
// Sides that two triangles share are inside and drop out. Triangles that meet the border nowhere may be left
// out: the sides towards them are kInside. Loops are simple: where the border meets one of its
// own vertices, it falls into two. Triangles that are turned differently or share a side three times do no
// harm. Reading needs UpdateLoops first; costs n log n.
class VRK_EXPORT VRKPolyContour {
 public:
  static constexpr int kInside = -1;  // across a side: a triangle of the set that need not be given

  void Clear() { m_Sides = {}; }
  // A side in the triangle's direction, the three of one triangle in a row; `other` is what the caller knows
  // across it, 0 for the border of the mesh. The first side after UpdateLoops begins a new contour.
  void AddBar(int vertex1, int vertex2, int other);
  void UpdateLoops();

  // Each loop starts at its smallest vertex, which is not repeated at the end; loops are ordered by it.
  std::vector<VRKRawCollint> GetLoops() const;
  VRKRawCollint GetAllContourVertices() const;   // each once, in the order of the loops
  VRKRawCollint GetAllContourNeighbors() const;  // likewise, without 0
  // The end of the border side that leaves the vertex, and what lies across that side: stepping into that and
  // asking again walks round the vertex. 0, 0 off the border.
  std::array<int, 2> GetNextNeighbors(int vertex) const;

 private:
  static constexpr int kUnlinked = -1;
  struct Side {
    int vertex1, vertex2, other;
    int next;  // place of the loop's next side
  };
  bool HasLoops() const { return !m_Sides.empty() && m_Sides.front().next != kUnlinked; }
  template <class F>
  void ForEachLoop(F&& f) const;

  // As given before UpdateLoops; after it the border sides alone, ordered by first vertex.
  std::vector<Side> m_Sides;
};
