/*
 * Pairs pits with the heights where they drown by letting water rise over the edges of the mesh.
 * Vertices are ranked by height, edges are taken in the order of their higher end, and a
 * union-find structure over the ranks joins the basins. When two basins meet, the one with the
 * higher pit ends.
 */
#include "support/elder_rule.h"

#include <algorithm>
#include <limits>
#include <numeric>
#include <tuple>

namespace support {

std::vector<std::pair<double, double>> ElderRulePairs(const VRKIPolyMesh& terrain) {
  const int n = terrain.GetNbVertices();
  // Vertex numbers start at 1 and ranks at 0, hence the extra place in rank.
  std::vector<int> order(static_cast<std::size_t>(n)), rank(static_cast<std::size_t>(n) + 1);
  std::iota(order.begin(), order.end(), 1);
  std::sort(order.begin(), order.end(), [&](int a, int b) {
    const VRKMathPoint p = terrain.GetVertexPosition(a), q = terrain.GetVertexPosition(b);
    return std::tie(p.z, p.x, p.y, a) < std::tie(q.z, q.x, q.y, b);
  });
  for (int i = 0; i < n; ++i) rank[order[i]] = i;

  std::vector<std::pair<int, int>> edges;  // ranks of the higher and the lower end
  for (const int t : terrain.GetTriangleIterator()) {
    const auto corners = terrain.GetTriangle(t);
    for (int k = 0; k < 3; ++k) {
      const auto [low, high] = std::minmax(rank[corners[k]], rank[corners[(k + 1) % 3]]);
      edges.push_back({high, low});
    }
  }
  std::sort(edges.begin(), edges.end());

  std::vector<int> parent(static_cast<std::size_t>(n));  // by rank; a root is the lowest of its set
  std::iota(parent.begin(), parent.end(), 0);
  const auto root = [&](int i) {
    while (parent[i] != i) i = parent[i] = parent[parent[i]];
    return i;
  };
  const auto height = [&](int i) { return terrain.GetVertexPosition(order[i]).z; };
  std::vector<std::pair<double, double>> pairs;
  for (const auto& [high, low] : edges) {
    const auto [older, younger] = std::minmax({root(high), root(low)});
    if (older == younger) continue;
    parent[younger] = older;
    // A vertex reached for the first time is its own root and joins a lower basin without having
    // been a pit. Pits at 1 and 2 that meet at 5 thus give only (2, 5) here.
    if (younger != high) pairs.push_back({height(younger), height(high)});
  }
  for (int i = 0; i < n; ++i)
    if (parent[i] == i) pairs.push_back({height(i), std::numeric_limits<double>::infinity()});
  return pairs;
}

}  // namespace support
