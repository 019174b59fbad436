#pragma once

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
    VRKRawCollint reached{start};
    VRKMapOfIntToInt isMet;
    isMet.Insert(start, 1);
    for (int i = 1; i <= reached.Size(); ++i) {
      const std::array<int, 3> corners = run.mesh.GetTriangle(reached[i]),
                               neighbours = run.mesh.GetTriangleNeighbors(reached[i]);
      for (std::size_t k = 0; k < 3; ++k)
        if (run.segments.GetElementPatch(neighbours[k]) == owner && neighbours[k] != 0 &&
            !m_Edges.Find(std::minmax(corners[k], corners[(k + 1) % 3])) && isMet.Insert(neighbours[k], 1))
          reached.Append(neighbours[k]);
    }
    return reached;
  }

 private:
  VRKHTable_K_D<std::pair<int, int>, char> m_Edges;
};
