#include "mesh_tools/components.h"

#include <algorithm>
#include <numeric>

std::vector<VRKRawCollint> VRKPolyMeshComponentOper::Run(const VRKIPolyMesh& mesh) {
  // Union-find; the root of a set is its lowest triangle.
  std::vector<int> parent(static_cast<std::size_t>(mesh.GetMaxTriangleIndex()) + 1);
  std::iota(parent.begin(), parent.end(), 0);
  const auto root = [&](int t) {
    while (parent[t] != t) t = parent[t] = parent[parent[t]];
    return t;
  };
  for (const int t : mesh.GetTriangleIterator())
    for (const int neighbour : mesh.GetTriangleNeighbors(t)) {
      if (neighbour == 0) continue;
      const int a = root(t), b = root(neighbour);
      parent[std::max(a, b)] = std::min(a, b);
    }

  std::vector<VRKRawCollint> parts;
  std::vector<int> partOf(parent.size());  // by root; 0 = none yet
  for (const int t : mesh.GetTriangleIterator()) {
    int& part = partOf[root(t)];
    if (part == 0) {
      parts.emplace_back();
      part = static_cast<int>(parts.size());
    }
    parts[part - 1].Append(t);
  }
  return parts;
}
