#pragma once

#include <array>
#include <vector>

#include "../host/math/vector.h"

// The ridge and valley lines of a terrain as a graph. Its parts name one another by their place in the lists,
// −1 = none.
struct VRKPolyRidgeValleyGraph {
  enum Type_t { Ridge = 0, Valley = 1, ValleyExtension = 3, RidgeExtension = 4 };
  // How many ridge edges, valley edges and steps of extensions a piece stands for, by Type_t.
  using Types_t = std::array<int, 5>;

  struct Vertex_t {
    int m_MeshVertex;  // −1 for a point of an extension
    VRKMathPoint m_Position;
    int m_Kind;  // 0 on a ridge or valley edge, 1 first met on an extension
    int m_Node = -1;
    std::vector<int> m_Elements;  // that end here
  };
  struct ArcElem_t {  // a straight piece of a line
    std::array<int, 2> m_Ends;
    Types_t m_Types{};
  };
  struct Arc_t {                        // a chain of pieces without branches, all of the same types
    std::vector<int> m_Elements;        // in chain order, from the first end to the second
    std::array<int, 2> m_Ends{-1, -1};  // nodes; none for a closed loop
    Types_t m_Types{};
  };
  struct Node_t {  // where lines end, branch or change their type
    int m_Vertex;
    std::vector<int> m_Arcs;  // an arc from a node to itself stands here twice
  };

  std::vector<Node_t> m_Nodes;
  std::vector<Arc_t> m_Arcs;
  std::vector<Arc_t> m_Loops;  // closed chains without a node
  std::vector<Vertex_t> m_Vertices;
  std::vector<ArcElem_t> m_Elements;
};
