#pragma once

#include "mesh_tools/triangle_walk.h"
#include "segments/segmentation_run.h"

// Edges of the mesh that walks over a patch do not cross.
class Walls {
 public:
  void Add(const VRKRawCollint& way) {  // vertices, each joined to the next
    for (int i = 2; i <= way.Size(); ++i) m_Edges.Insert(std::minmax(way[i - 1], way[i]), 1);
  }

  // The part of the triangle's patch that can be reached from it, the triangle first.
  VRKRawCollint Walk(const SegmentationRun& run, int start) const {
    const int owner = run.segments.GetElementPatch(start);
    return VRKWalkTriangles(run.mesh, {start}, [&](int from, int next) {
      const auto [a, b] = run.mesh.GetBar(from, next);
      return run.segments.GetElementPatch(next) == owner && !m_Edges.Find(std::minmax(a, b));
    });
  }

 private:
  VRKHTable_K_D<std::pair<int, int>, char> m_Edges;
};
