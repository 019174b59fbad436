#pragma once

#include <map>
#include <memory>
#include <vector>

#include "VRKPolyDropPathOnTerrainOperator.h"

// How the water of a terrain adds up: from triangle to triangle, and along its valleys. Flows are areas seen
// from above, in the square of the terrain's unit: the ground from which the water comes. A plain value:
// copies are independent. VRKPolyWatershedFlowGraphOpe makes it.
//
//   const double drained = flows->m_TriangleNodes[triangle].m_CumulatedCoeff;
//   for (const auto& edge : flows->m_EdgeGraph.m_Edges) …   // rivers, with edge.m_CumulatedFlow
struct VRK_EXPORT VRKPolyWatershedFlowGraph {
  struct TriangleNode_t {
    int m_Triangle = -1;  // −1 for a number that is no triangle
    double m_CumulatedCoeff = 0;
  };

  // Water that crosses a side of a triangle. A side without such a link has m_Triangle −1 and ends nothing.
  struct FlowLink_t {
    int m_Triangle = -1;               // across the side: where the water comes from, or goes to
    int m_Vertex1 = 0, m_Vertex2 = 0;  // of the side, as it runs in the triangle
    bool m_EndsOnEdge = false;         // of outflow: into a valley edge, or over the terrain's border
    double m_Coeff = -1;               // of outflow: how much
    // How directly the two slopes cross the side: the product of both, or minus the slope's at the border.
    double m_Weight = 0;
  };
  // Link k belongs to the side from corner k to the next one. The outflows add up to the triangle's flow,
  // unless it has none: there the water stays.
  struct TriangleFlow_t {
    std::array<FlowLink_t, 3> m_In, m_Out;
    double m_Area = -1;            // −1 for a number that is no triangle
    double m_CumulatedCoeff = -1;  // its own area and all that flows in
  };

  // Valley edges, and the ways of the water from the ends of valleys. Nodes and edges name each other by
  // their places in the lists.
  struct EdgeGraph {
    // Places of edges. Most nodes have one edge in and one out: a single one needs no memory of its own.
    class EdgeList {
     public:
      EdgeList() = default;
      EdgeList(const EdgeList& other) { *this = other; }
      EdgeList(EdgeList&&) noexcept = default;
      EdgeList& operator=(const EdgeList& other) {
        m_Single = other.m_Single;
        m_Many = other.m_Many ? std::make_unique<std::vector<int>>(*other.m_Many) : nullptr;
        return *this;
      }
      EdgeList& operator=(EdgeList&&) noexcept = default;

      std::size_t size() const { return m_Many ? m_Many->size() : m_Single >= 0; }
      bool empty() const { return size() == 0; }
      const int* begin() const { return m_Many ? m_Many->data() : &m_Single; }
      const int* end() const { return begin() + size(); }
      void push_back(int edge) {
        if (empty()) {
          m_Single = edge;
          return;
        }
        if (!m_Many) m_Many = std::make_unique<std::vector<int>>(1, m_Single);
        m_Many->push_back(edge);
      }

     private:
      int m_Single = -1;
      std::unique_ptr<std::vector<int>> m_Many;
    };
    struct GraphNode {
      EdgeList m_In, m_Out;
      VRKPolyDropPathOnTerrainOperator::PathPoint_t m_Point;
    };
    struct GraphEdge {
      double m_Flow = 0;  // of a valley edge its entry in m_ValleyEdgeFlows, else 0
      // With all that comes down from above. Ground whose water reaches two valley edges counts at both: this
      // tells larger rivers from smaller ones and is no catchment area, but on natural ground 1.3 to 2.2
      // times as much.
      double m_CumulatedFlow = 0;
      int m_From = -1, m_To = -1;  // the higher and the lower node
    };
    std::vector<GraphNode> m_Nodes;
    std::vector<GraphEdge> m_Edges;
  };

  std::vector<TriangleNode_t> m_TriangleNodes;  // by triangle
  // By valley edge, the smaller vertex first: the flows of its two triangles. Part of that water leaves them
  // over other sides and counts again lower down, so that the sum over a valley exceeds what runs into it.
  std::map<std::pair<int, int>, double> m_ValleyEdgeFlows;
  EdgeGraph m_EdgeGraph;
  std::vector<TriangleFlow_t> m_TriangleFlows;  // by triangle
};
