/*
 * Turns normals so that neighbouring ones point to the same side, in two ways. The first builds a
 * minimum spanning forest of the neighbour graph and then walks it, turning each normal that
 * opposes the one it is reached from. The second does without a forest: a priority queue leads it
 * from point to point across the most parallel pairs first. Both change the normals in place and
 * carry orientation over places where the surface bends least.
 */
#include "cloud_primitives/normal_orientation.h"

#include <numeric>
#include <queue>
#include <vector>

#include "system/environment.h"
#include "system/output.h"

namespace {

// The components of a growing forest.
class Components {
 public:
  explicit Components(int nbPoints) : m_Parents(nbPoints), m_Count(nbPoints) {
    std::iota(m_Parents.begin(), m_Parents.end(), 0);
  }
  // Finds the root, then hangs each point on the way directly under it, so that later searches are
  // short. In the chain 3 to 2 to 1, with root 1, a search from 3 makes 1 the parent of 3.
  int Find(int point) {
    int root = point;
    while (m_Parents[root] != root) root = m_Parents[root];
    while (m_Parents[point] != root) point = std::exchange(m_Parents[point], root);
    return root;
  }
  // Both arguments must be different roots, otherwise the count would go wrong; the caller tests
  // this first.
  void Join(int root, int newRoot) {
    m_Parents[root] = newRoot;
    --m_Count;
  }
  int GetCount() const { return m_Count; }

 private:
  std::vector<int> m_Parents;
  int m_Count;
};

struct Edge {
  // A negative a means that no edge has been found.
  int a = -1, b = -1;
  double weight = 0;
};

// For each component, by its root, the edge of least weight that leaves it.
std::vector<Edge> FindLightestEdges(const VRKPolyNeighborsGraph& graph,
                                    std::span<const VRKMathVector> normals, Components& components) {
  // One entry per point, but only those at the index of a root are filled; the others keep their
  // negative a.
  std::vector<Edge> edges(normals.size());
  for (int point = 0; point < std::ssize(normals); ++point) {
    const int root = components.Find(point);
    for (const int neighbor : graph.GetNeighbors(point)) {
      if (components.Find(neighbor) == root) continue;
      // The sign is ignored, since it is what remains to be settled: unit normals with a product
      // of -0.9 weigh 0.1, perpendicular ones 1.
      const double weight = 1 - std::abs(Dot(normals[point], normals[neighbor]));
      if (edges[root].a < 0 || edges[root].weight > weight) edges[root] = {point, neighbor, weight};
    }
  }
  return edges;
}

// The minimum spanning forest of the graph (Borůvka 1926), in which normals turn least from point to point.
VRKPolyNeighborsGraph MakeSpanningForest(const VRKPolyNeighborsGraph& graph,
                                         std::span<const VRKMathVector> normals) {
  VRKPolyNeighborsGraph forest;
  // Each edge is entered once in both directions, so in a symmetric graph no point gets more
  // neighbours here than it has there.
  forest.Init(graph.NbOfVertices(), graph.MaxSizeOfNeighborhood());
  Components components(graph.NbOfVertices());
  // The count starts at -1 so that a first round takes place. A round that joins nothing leaves
  // the count as it was and ends the loop, with one tree for each connected part.
  for (int formerCount = -1; components.GetCount() != formerCount;) {
    formerCount = components.GetCount();
    VRKHVMOutput::GetOut() << "Number of connected components : " << formerCount << "\n";
    for (const auto& [a, b, weight] : FindLightestEdges(graph, normals, components)) {
      if (a < 0) continue;
      // The edges were chosen before any join of this round, so the roots must be looked up again.
      // Two components often choose the same edge, and equal weights could close a ring; both show
      // as equal roots.
      const int rootA = components.Find(a), rootB = components.Find(b);
      if (rootA == rootB) continue;
      forest.AddNeighbor(a, b);
      forest.AddNeighbor(b, a);
      components.Join(rootA, rootB);
    }
  }
  return forest;
}

// Gives the number of normals that were turned round.
int PropagateNormalsOrientations(const VRKPolyNeighborsGraph& forest, std::span<VRKMathVector> normals) {
  int nbTurned = 0;
  std::vector<char> isVisited(normals.size());
  std::vector<int> pending;
  for (int root = 0; root < std::ssize(normals); ++root) {
    if (isVisited[root]) continue;
    isVisited[root] = true;
    pending.push_back(root);
    while (!pending.empty()) {
      const int point = pending.back();
      pending.pop_back();
      // A normal is settled when its point is put on the stack, before its own neighbours are
      // compared with it. In a forest each point is reached by one path, so the order of the stack
      // does not change the result.
      for (const int neighbor : forest.GetNeighbors(point)) {
        if (isVisited[neighbor]) continue;
        isVisited[neighbor] = true;
        pending.push_back(neighbor);
        if (Dot(normals[neighbor], normals[point]) >= 0) continue;
        normals[neighbor] = -normals[neighbor];
        ++nbTurned;
      }
    }
  }
  return nbTurned;
}

}  // namespace

void ReorientNormalsConsistentlyWithMST(const VRKPolyNeighborsGraph& graph,
                                        std::span<VRKMathVector> normals) {
  std::ostream& out = VRKHVMOutput::GetOut();
  const VRKechTimer timer;
  out << "[REORIENTATION OF THE NORMALS WITH MST]\n";
  const int nbTurned = PropagateNormalsOrientations(MakeSpanningForest(graph, normals), normals);
  out << "Number of toggled normals : " << nbTurned << "\n";
  out << "Computation time of normals reorientation : " << timer.GetElapsed() << " ms.\n";
}

void ReorientNormalsConsistentlyWithBFS(const VRKPolyNeighborsGraph& graph,
                                        std::span<VRKMathVector> normals) {
  struct Step {
    double weight;  // how parallel the normals on both sides are
    int point;
    bool turns;
    bool operator<(const Step& other) const {
      // The queue gives the greatest weight first and, among equal weights, the lowest point
      // index, which makes the order repeatable.
      return weight != other.weight ? weight < other.weight : point > other.point;
    }
  };
  std::ostream& out = VRKHVMOutput::GetOut();
  const VRKechTimer timer;
  out << "[REORIENTATION OF THE NORMALS WITH BFS]\n";
  int nbStarts = 0;
  std::vector<char> isVisited(normals.size());
  std::priority_queue<Step> pending;
  for (int start = 0; start < std::ssize(normals); ++start) {
    if (isVisited[start]) continue;
    ++nbStarts;
    pending.push({0, start, false});
    while (!pending.empty()) {
      const auto [weight, point, turns] = pending.top();
      pending.pop();
      // A point may wait several times, once for each visited neighbour. The first step to come
      // out has the most parallel pair and decides; the rest are dropped.
      if (isVisited[point]) continue;
      isVisited[point] = true;
      if (turns) normals[point] = -normals[point];
      for (const int neighbor : graph.GetNeighbors(point)) {
        // The normal of this point is final by now, and that of an unvisited neighbour is still
        // untouched. The stored turn therefore stays right until the neighbour is visited.
        const double product = Dot(normals[point], normals[neighbor]);
        if (!isVisited[neighbor]) pending.push({std::abs(product), neighbor, product < 0});
      }
    }
  }
  out << "Number of arbitrary normals : " << nbStarts << "\n";
  out << "Computation time : " << timer.GetElapsed() << " ms.\n";
}
