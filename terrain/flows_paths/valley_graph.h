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
    int m_Node, m_Vertex;
    double m_Flow;
  };
  // Finds the way on from a vertex. It may end at one for which `isPassed` holds, when all ways go on alike
  // from there; the result is then that of the drop path, kHasJoined.
  using Trace_t = std::function<HRESULT(int vertex, const std::function<bool(int)>& isPassed, Path_t& path)>;

  ValleyGraph(const VRKIPolyMesh& mesh, VRKPolyWatershedFlowGraph& graph) : m_Mesh(mesh), m_Graph(graph) {}

  void AddValleys(const VRKPolyRidgeValleyOperator& edges);
  void PropagateFlows(int mode);              // that of VRKPolyWatershedFlowGraphOpe
  std::vector<Outlet_t> FindOutlets() const;  // nodes without an edge that leaves them
  // Traces the way on from each outlet, on several threads, and lets its water run along it; `keep` gets the
  // ways in the order of the outlets.
  HRESULT AddOutletPaths(const std::vector<Outlet_t>& outlets, const Trace_t& trace,
                         const std::function<void(Path_t&& path)>& keep);

 private:
  int AddNode(const PathPoint& point);
  int AddEdge(int from, int to, double flow);
  int FindOrAddEdge(int from, int to);
  int GetVertex(const PathPoint& point) const;
  int FindNode(const PathPoint& point) const;
  int FindOrAddNode(const PathPoint& point);
  bool IsPassed(int vertex) const;
  void AddPath(const Outlet_t& outlet, const Path_t& path, bool hasJoined);
  void LeadJoinedFlowsOn();

  const VRKIPolyMesh& m_Mesh;
  VRKPolyWatershedFlowGraph& m_Graph;
  std::vector<int> m_NodeOfVertex;                           // −1 = none
  VRKHTable_K_D<std::array<double, 2>, int> m_NodesByPlace;  // seen from above: the first one there
  // How the first way through a node leaves it, and the water of others that ended there.
  struct WayOn_t {
    int m_Edge = -1;
    double m_JoinedFlow = 0;
  };
  std::vector<WayOn_t> m_WaysOn;  // by node
  std::vector<int> m_Uphill;      // nodes with a way on, each after those that it leads to
};
