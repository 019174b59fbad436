#pragma once

#include <vector>

#include "../host/system/export.h"

// Records that the three persistence operators hand on: filtration → pairing → simplification (Edelsbrunner,
// Letscher and Zomorodian 2002). Nodes and edges are named by their place in the tree's lists.
struct VRKPolyPersistenceSimplificationOperatorData {
  // A vertex of the terrain, or an edge that joins it to an earlier one.
  struct Simplex {
    enum Kind_t { Edge = 0, Vertex = 1 };
    int m_Kind;
    int m_Vertex;           // of an edge the later end
    int m_OtherVertex = 0;  // the earlier end of an edge
  };

  struct TreeNode {
    int m_Vertex;
    int m_Order;                  // place among the vertices of the filtration, from 0
    int m_Up = -1;                // parent, set by the simplification; −1 = none
    int m_Link = -1;              // towards the lowest node of its component, which has none
    std::vector<int> m_Adjacent;  // nodes joined by merging edges; the simplification takes them away
    bool m_Lowered = false;       // by the simplification
  };
  struct TreeEdge {
    int m_Lower, m_Upper;  // nodes
  };
  // A component of the rising water that ends: the node of its lowest vertex, and the edge and the upper node
  // where it meets an older one.
  struct Pair_t {
    int m_Young, m_Edge, m_Saddle;
  };

  // The merge forest of a terrain. The caller says which pairs it wants: those of minima and saddles, or all
  // merges.
  struct TotalPairingTree {
    enum Kind_t { AllMerges = 0, MinimaAndSaddles = 1 };
    explicit TotalPairingTree(Kind_t kind) : m_Kind(kind) {}

    Kind_t m_Kind;
    std::vector<TreeNode> m_Nodes;  // in filtration order
    std::vector<TreeEdge> m_Edges;  // in the order of the merges
    std::vector<Pair_t> m_Pairs;
    // Of AllMerges: the lowest vertex of each connected part, then the roots that the simplification cuts
    // off.
    std::vector<int> m_Roots;
  };
};
