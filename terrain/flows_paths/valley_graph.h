#pragma once

#include <functional>

#include "VRKPolyRidgeValleyOperator.h"
#include "VRKPolyWatershedFlowGraph.h"
#include "blocks/path_points.h"
#include "system/hash_table.h"

// The valleys of a flow graph whose triangles have their flows: the edges with their water added up downhill,
// then the ways on from where valleys end.
class ValleyGraph {
 public:
  using Path_t = std::vector<PathElem>;
  struct Outlet_t {
    int m_Vertex;
    double m_Flow;
  };

  ValleyGraph(const VRKIPolyMesh& mesh, VRKPolyWatershedFlowGraph& graph) : m_Mesh(mesh), m_Graph(graph) {}

  void AddValleys(const VRKPolyRidgeValleyOperator& edges);
  void PropagateFlows(int mode);              // that of VRKPolyWatershedFlowGraphOpe
  std::vector<Outlet_t> FindOutlets() const;  // nodes without an edge that leaves them
  // Traces the way on from each outlet, on several threads, and lets its water run along it; `keep` gets the
  // ways in the order of the outlets. Fails where two nodes lie above each other.
  HRESULT AddOutletPaths(const std::vector<Outlet_t>& outlets,
                         const std::function<HRESULT(int vertex, Path_t& path)>& trace,
                         const std::function<void(Path_t&& path)>& keep);

 private:
  int AddNode(const PathPoint& point);
  int AddEdge(int from, int to, double flow);
  int FindOrAddEdge(int from, int to);
  int FindOrAddNode(const PathPoint& point);
  void AddPath(const Path_t& path, double flow);

  const VRKIPolyMesh& m_Mesh;
  VRKPolyWatershedFlowGraph& m_Graph;
  VRKHTable_K_D<std::array<double, 2>, int> m_NodesByPlace;  // seen from above
};
