/*
 * Removes shallow hollows from a terrain mesh by letting water rise over it. First the vertices
 * and edges are put in order from low to high. Then the edges are taken in that order, and each
 * one that joins two pools enters a tree. Last, the tree is cut where a pool is deeper than a
 * threshold, and the remaining parts are lowered so that they drain to their roots. The stages
 * share the simplices and the tree and must run in this order on the same mesh; the last one takes
 * only a tree of all merges and uses it up.
 */
#include <algorithm>
#include <numeric>

#include "VRKPolyRingOperator.h"
#include "VRKPolySimplificationOperator.h"
#include "blocks/critical_index.h"
#include "blocks/given_limits.h"

namespace {

using Data = VRKPolyPersistenceSimplificationOperatorData;
using Simplices = VRKPolyFiltrationOperator::Simplices_t;
using Tree = VRKPolyPairingOperator::Tree_t;

class VRKPolyFiltrationOperatorImpl final : public VRKPolyFiltrationOperator {
 public:
  explicit VRKPolyFiltrationOperatorImpl(const VRKIPolyMesh& mesh) : m_Mesh(mesh) {}

  HRESULT RunFiltration(Simplices& simplices) const override {
    std::vector<int> vertices = CollectNumbers(m_Mesh.GetVertexIterator(), m_Mesh.GetNbVertices());
    // Vertices at one place fall back on their numbers, so that different vertices never count as
    // equal and the order does not depend on how the sort works.
    const auto isEarlier = [&](int a, int b) {
      const VRKMathPoint p = m_Mesh.GetVertexPosition(a), q = m_Mesh.GetVertexPosition(b);
      return p == q ? a < b : VRKPolyRingOperator::LocalCmpPoint(p, q);
    };
    std::sort(vertices.begin(), vertices.end(), isEarlier);
    simplices.clear();
    VRKRawCollint neighbours;
    for (const int v : vertices) {
      simplices.push_back({Data::Simplex::Vertex, v});
      m_Mesh.GetVertexNeighborsOfVertex(v, neighbours);
      std::sort(neighbours.begin(), neighbours.end(), isEarlier);
      // The neighbours are sorted, so the loop may stop at the first one that is not earlier. Each
      // edge is thus listed by its later end, after both its vertices: a triangle with a before b
      // before c gives a, b, ba, c, ca, cb.
      for (auto w = neighbours.begin(); w != neighbours.end() && isEarlier(*w, v); ++w)
        simplices.push_back({Data::Simplex::Edge, v, *w});
    }
    return S_OK;
  }

 private:
  const VRKIPolyMesh& m_Mesh;
};

// Pools of the rising water as sets of nodes; the root of a set is its lowest node.
class Pools {
 public:
  explicit Pools(std::size_t size) : m_Parent(size) { std::iota(m_Parent.begin(), m_Parent.end(), 0); }
  // Hangs nodes on their grandparents while it walks up, which shortens later walks; this is why a
  // lookup changes the sets.
  int FindRoot(int node) {
    while (m_Parent[node] != node) node = m_Parent[node] = m_Parent[m_Parent[node]];
    return node;
  }
  // Joins the pools of two nodes and gives the root of the younger one, which ends; −1 when they are one.
  int Join(int a, int b) {
    // The braces make std::minmax return copies; given two temporaries it would return references
    // to values already gone. Roots 2 and 5 hang 5 below 2 and return 5.
    const auto [older, younger] = std::minmax({FindRoot(a), FindRoot(b)});
    if (older == younger) return -1;
    m_Parent[younger] = older;
    return younger;
  }

 private:
  std::vector<int> m_Parent;
};

class VRKPolyPairingOperatorImpl : public VRKPolyPairingOperator {
 public:
  VRKPolyPairingOperatorImpl(const VRKIPolyMesh& mesh, const Simplices& simplices, Tree::Kind_t kind)
      : m_Mesh(mesh), m_Simplices(simplices), m_Kind(kind), m_IndexOpe(mesh) {}

  // Adds what the tree does not hold yet, so a tree from an earlier run may be passed again. After
  // a failure the nodes and edges added so far stay in it.
  HRESULT Run(Tree& tree) override {
    if (tree.m_Kind != m_Kind) return E_FAIL;
    if (m_Kind == Tree::MinimaAndSaddles && m_IndexOpe.Run() < 0) return E_FAIL;
    std::vector<int> nodeOf(static_cast<std::size_t>(m_Mesh.GetMaxVertexIndex()) + 1, -1);
    if (!AddNodes(tree, nodeOf)) return E_FAIL;

    Pools pools(tree.m_Nodes.size());
    // Without these joins the edges that the tree already holds would merge their pools a second
    // time and close cycles.
    for (const auto& [lower, upper] : tree.m_Edges) pools.Join(lower, upper);  // by an earlier run
    for (const Data::Simplex& simplex : m_Simplices) {
      if (simplex.m_Kind != Data::Simplex::Edge) continue;
      // Must be known before nodeOf is indexed. A valid vertex may still have no node, when the
      // simplices list an edge but not its end.
      const bool isKnown =
          m_Mesh.IsValidVertex(simplex.m_Vertex) && m_Mesh.IsValidVertex(simplex.m_OtherVertex);
      const int a = isKnown ? nodeOf[simplex.m_Vertex] : -1, b = isKnown ? nodeOf[simplex.m_OtherVertex] : -1;
      if (a < 0 || b < 0) return E_FAIL;
      // After the join the younger root hangs below the older one, so FindRoot on it gives the
      // pool that goes on.
      if (const int younger = pools.Join(a, b); younger >= 0)
        Merge(younger, pools.FindRoot(younger), std::min(a, b), std::max(a, b), tree);
    }
    if (m_Kind == Tree::AllMerges) AddRoots(pools, tree);
    return S_OK;
  }

 private:
  // One node per vertex; those that the tree holds already stay. False for a vertex that the mesh has not.
  bool AddNodes(Tree& tree, std::vector<int>& nodeOf) const {
    for (std::size_t i = 0; i < tree.m_Nodes.size(); ++i) {
      if (!m_Mesh.IsValidVertex(tree.m_Nodes[i].m_Vertex)) return false;
      nodeOf[tree.m_Nodes[i].m_Vertex] = static_cast<int>(i);
    }
    int order = 0;
    for (const Data::Simplex& simplex : m_Simplices) {
      if (simplex.m_Kind != Data::Simplex::Vertex) continue;
      if (!m_Mesh.IsValidVertex(simplex.m_Vertex)) return false;
      int& node = nodeOf[simplex.m_Vertex];
      if (node < 0) {
        node = static_cast<int>(tree.m_Nodes.size());
        tree.m_Nodes.push_back({simplex.m_Vertex, order, -1, -1, {}, false});
      }
      // Counts vertices that already have a node too: the order is the place among the listed
      // vertices, not the node number.
      ++order;
    }
    return true;
  }

  // Of every connected part its lowest node. The tree may hold some already.
  static void AddRoots(Pools& pools, Tree& tree) {
    // Marks the roots of an earlier run, so that none of them is listed twice.
    std::vector<bool> isRoot(tree.m_Nodes.size(), false);
    for (const int root : tree.m_Roots) isRoot[root] = true;
    for (int node = 0; node < static_cast<int>(tree.m_Nodes.size()); ++node)
      if (!isRoot[node] && pools.FindRoot(node) == node) tree.m_Roots.push_back(node);
  }

  // An edge gets here only when it joins two pools, so the recorded edges form a forest. With
  // nodes 0, 1, 2 and the edges 2–0 and 2–1, the first one ends pool 2, which is the vertex
  // itself, and the second one pool 1; a tree of all merges then holds the pairs {2, 0, 2} and {1,
  // 1, 2}.
  void Merge(int younger, int older, int lower, int upper, Tree& tree) {
    const int edge = static_cast<int>(tree.m_Edges.size());
    tree.m_Edges.push_back({lower, upper});
    tree.m_Nodes[lower].m_Adjacent.push_back(upper);
    tree.m_Nodes[upper].m_Adjacent.push_back(lower);
    tree.m_Nodes[upper].m_Link = m_Kind == Tree::AllMerges ? older : lower;
    // Must follow the link of upper: when a vertex joins the pool below it, younger and upper are
    // one node, and this link is the one to keep.
    tree.m_Nodes[younger].m_Link = older;
    if (m_Kind == Tree::AllMerges || IsMinimumAndSaddle(tree.m_Nodes[younger], tree.m_Nodes[upper]))
      tree.m_Pairs.push_back({younger, edge, upper});
  }

  // A vertex that joins the pool below it ends none.
  bool IsMinimumAndSaddle(const Data::TreeNode& younger, const Data::TreeNode& upper) {
    using Kind = VRKPolyCriticalMorseIndexOperator;
    if (younger.m_Vertex == upper.m_Vertex) return false;
    // An index that GetIndex does not set stays undetermined and makes no pair.
    int young = Kind::Undetermined, high = Kind::Undetermined;
    m_IndexOpe.GetIndex(younger.m_Vertex, young);
    m_IndexOpe.GetIndex(upper.m_Vertex, high);
    return (young == Kind::Minimum || young == Kind::BoundaryMinimum) &&
           (high == Kind::Saddle || high == Kind::BoundarySaddle);
  }

  const VRKIPolyMesh& m_Mesh;
  // Held by reference like the mesh, so both must outlive the operator.
  const Simplices& m_Simplices;
  Tree::Kind_t m_Kind;
  VRKPolyCriticalMorseIndexOperatorImplGen m_IndexOpe;  // runs only for minima and saddles
};

class VRKPolySimplificationOperatorImpl final : public VRKPolySimplificationOperator {
 public:
  VRKPolySimplificationOperatorImpl(VRKIPolyMesh& mesh, const VRKTolerance& tolerance)
      : m_Mesh(mesh), m_Rise(100 * tolerance.GetResolution()) {}

  // The cut comes first, because it appends roots that the loop then visits. A tree that fails
  // does not keep the others from being lowered.
  HRESULT Simplification(double threshold, Tree& tree) override {
    if (tree.m_Kind != Tree::AllMerges) return E_FAIL;
    CutDeepMerges(threshold, tree);
    HRESULT status = S_OK;
    for (const int root : tree.m_Roots)
      if (DescendToRoot(root, tree) < 0) status = E_FAIL;
    return status;
  }

 private:
  double GetHeight(const Data::TreeNode& node) const { return m_Mesh.GetVertexPosition(node.m_Vertex).z; }

  // Pools whose lowest vertex lies farther than the threshold from the edge where they end stay apart.
  void CutDeepMerges(double threshold, Tree& tree) const {
    for (const Data::Pair_t& pair : tree.m_Pairs) {
      const auto [lower, upper] = tree.m_Edges[pair.m_Edge];
      const double bottom = GetHeight(tree.m_Nodes[pair.m_Young]);
      const auto isNear = [&](int node) {
        return GetDifference(bottom, GetHeight(tree.m_Nodes[node]), threshold) <= threshold;
      };
      // With threshold 1, a pool with its bottom at 3 that ends at an edge from 3.5 to 5 is cut
      // off, as 5 lies 2 above the bottom. When a vertex joins the pool below it, it is its own
      // bottom, and the lower end decides.
      if (isNear(lower) && isNear(upper)) continue;
      RemoveFirst(tree.m_Nodes[lower].m_Adjacent, upper);
      RemoveFirst(tree.m_Nodes[upper].m_Adjacent, lower);
      tree.m_Roots.push_back(pair.m_Young);
    }
  }
  static void RemoveFirst(std::vector<int>& list, int value) {
    if (const auto found = std::find(list.begin(), list.end(), value); found != list.end()) list.erase(found);
  }

  // Lowers every node of a tree below its children, these first: each then drains to its parent. Takes the
  // tree apart.
  HRESULT DescendToRoot(int root, Tree& tree) const {
    std::vector<int> order{root};  // parents before their children
    // Goes by index, since push_back may move the list while it is walked.
    for (std::size_t i = 0; i < order.size(); ++i) {
      Data::TreeNode& node = tree.m_Nodes[order[i]];
      for (const int next : node.m_Adjacent)
        if (next != node.m_Up) {
          tree.m_Nodes[next].m_Up = order[i];
          order.push_back(next);
        }
      node.m_Adjacent.clear();
    }
    if (order.size() > tree.m_Nodes.size()) return E_FAIL;  // there is a cycle
    // Runs from the last entry back to entry 1, so that a node has its final height from its
    // children before its parent is measured against it. Entry 0 is the root and has no parent.
    for (std::size_t i = order.size(); i-- > 1;) {
      const Data::TreeNode& node = tree.m_Nodes[order[i]];
      Data::TreeNode& parent = tree.m_Nodes[node.m_Up];
      VRKMathPoint p = m_Mesh.GetVertexPosition(parent.m_Vertex);
      // Read from the mesh, as the node may just have been lowered itself. With a rise of 0.1 a
      // child at 5 brings a parent at 5 down to 4.9, and that one brings its own parent from 4.85
      // to 4.8. Nothing is ever raised.
      const double highest = GetHeight(node) - m_Rise;
      if (p.z <= highest) continue;
      parent.m_Lowered = true;
      p.z = highest;
      m_Mesh.SetVertexPosition(parent.m_Vertex, p);
    }
    return S_OK;
  }

  VRKIPolyMesh& m_Mesh;
  double m_Rise;  // of a vertex above the one that it drains to
};

}  // namespace

std::unique_ptr<VRKPolyFiltrationOperator> VRKPolyFiltrationOperator::CreateInstance(
    const VRKIPolyMesh& mesh) {
  return std::make_unique<VRKPolyFiltrationOperatorImpl>(mesh);
}
std::unique_ptr<VRKPolyPairingOperator> VRKPolyPairingOperator::CreateInstance(const VRKIPolyMesh& mesh,
                                                                               const Simplices& simplices) {
  return std::make_unique<VRKPolyPairingOperatorImpl>(mesh, simplices, Tree_t::MinimaAndSaddles);
}
// Gives the kind of tree that Simplification accepts; it fails on one of minima and saddles.
std::unique_ptr<VRKPolyPairingOperator> VRKPolyPairingOperator::CreateTotalPairingInstance(
    const VRKIPolyMesh& mesh, const Simplices& simplices) {
  return std::make_unique<VRKPolyPairingOperatorImpl>(mesh, simplices, Tree_t::AllMerges);
}
std::unique_ptr<VRKPolySimplificationOperator> VRKPolySimplificationOperator::CreateInstance(
    VRKIPolyMesh& mesh, const VRKTolerance& tolerance) {
  return std::make_unique<VRKPolySimplificationOperatorImpl>(mesh, tolerance);
}
