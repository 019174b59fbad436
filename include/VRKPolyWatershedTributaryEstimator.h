#pragma once

#include "VRKPolyWatershedFlowGraph.h"
#include "VRKPolyWatershedPathExtender.h"

// Adds up the water of a terrain as VRKPolyWatershedFlowGraphOpe does, follows the rivers through the basins
// that they fill, and tells for a triangle from where its water comes.
//
//   auto estimator = VRKPolyWatershedTributaryEstimator::CreateInstance(terrain, tolerance);
//   estimator->SetFlowOpe(drop.get());
//   VRKPolyWatershedTributaryEstimator::TributaryGraph_t graph;
//   if (estimator->Run(graph) < 0) …
//   std::vector<VRKPolyWatershedTributaryEstimator::Tributary_t> tributaries;
//   estimator->GetTributaries(triangle, graph.m_TriangleFlows, tributaries);
class VRK_EXPORT VRKPolyWatershedTributaryEstimator {
 public:
  using TriangleFlow_t = VRKPolyWatershedFlowGraph::TriangleFlow_t;

  // The members of a VRKPolyWatershedFlowGraph, and the ways of the water from the ends of valleys inside the
  // terrain.
  struct TributaryGraph_t {
    std::vector<TriangleFlow_t> m_TriangleFlows;
    std::vector<VRKPolyWatershedFlowGraph::TriangleNode_t> m_TriangleNodes;
    std::map<std::pair<int, int>, double> m_ValleyEdgeFlows;
    std::vector<VRKPolyWatershedFlowGraph::EdgeGraph::GraphNode> m_GraphNodes;
    std::vector<VRKPolyWatershedFlowGraph::EdgeGraph::GraphEdge> m_GraphEdges;
    std::vector<std::vector<VRKPolyDropPathOnTerrainOperator::PathElem_t>> m_OutletPaths;
  };
  struct Tributary_t {
    int m_Triangle = 0;
    double m_CumulatedCoeff = 0;
    // Share of the water flowing into the triangle asked about that comes through this one. It follows the
    // weights of the links, not their flows; of a triangle that feeds it on two ways, one of them.
    double m_Fraction = 1;
  };

  // Keeps the terrain by address.
  static std::unique_ptr<VRKPolyWatershedTributaryEstimator> CreateInstance(const VRKIPolyMesh& terrain,
                                                                            const VRKTolerance& tolerance);
  virtual ~VRKPolyWatershedTributaryEstimator() = default;

  // All are lent. The drop-path operator is needed, the others serve instead of own ones. With a path
  // extender, which has run, the water goes on from the bottoms of basins.
  virtual void SetRidgeValleyOpe(VRKPolyRidgeValleyOperator* edges) = 0;
  virtual void SetSlopeOpe(VRKPolySteepestSlopeOperator* slopes) = 0;
  virtual void SetFlowOpe(VRKPolyDropPathOnTerrainOperator* drop) = 0;
  virtual void SetPathExtender(const VRKPolyWatershedPathExtender* extender) = 0;

  virtual HRESULT Run(TributaryGraph_t& graph) = 0;
  // Appends the triangle itself and all above it, up to the valley edges, where links end.
  virtual HRESULT GetTributaries(int triangle, const std::vector<TriangleFlow_t>& flows,
                                 std::vector<Tributary_t>& tributaries) const = 0;
};
