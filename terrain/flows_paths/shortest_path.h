#pragma once

#include "VRKPolyWatershedSegmentationData.h"

// A way along mesh edges inside one basin, from a saddle down to the bottom, that climbs and falls as little
// as possible: for where no path of water has been traced. Edges of the basin's border serve in one direction
// only.
class ShortestPathFallbackOperator {
 public:
  // Both are kept by address.
  ShortestPathFallbackOperator(const VRKIPolyMesh& mesh,
                               const VRKPolyWatershedSegmentationData_t::Cell_t& cell)
      : m_Mesh(mesh), m_Cell(cell) {}

  HRESULT Init();
  // Appends the steps. The search from a bottom serves all saddles asked about in a row. Fails, and appends
  // nothing, when the basin holds no way.
  HRESULT FindPath(int saddle, int bottom,
                   std::vector<VRKPolyDropPathOnTerrainOperator::PathElem_t>& elements);

 private:
  struct Edge {
    int to;  // place in m_Vertices
    double weight;
    bool operator<(const Edge& other) const { return to < other.to; }
  };
  void RunDijkstra(int source);

  const VRKIPolyMesh& m_Mesh;
  const VRKPolyWatershedSegmentationData_t::Cell_t& m_Cell;
  std::vector<int> m_Vertices;             // of the basin, increasing
  std::vector<std::vector<Edge>> m_Graph;  // by place, each increasing
  int m_Source = -1;
  std::vector<int> m_Predecessors;  // towards the source; −1 = not reached
};
