/*
 * Computes for every vertex the sorted list of vertices reachable in at most k steps along
 * triangle sides, itself included. Run splits the vertices into blocks that are filled in
 * parallel, each with its own RingGrowth, and stores the rings of a block end to end.
 * GetVertexRing finds a ring by its block and its place there, so Run must come first.
 */
#include <algorithm>
#include <stdexcept>

#include "VRKPolyMeshKRingOpe.h"
#include "system/parallel.h"

VRKPolyMeshKRingOpe::VRKPolyMeshKRingOpe(const VRKIPolyMesh& mesh, std::uint64_t k)
    : _RingSize(k), _Mesh(&mesh) {}

namespace {

// Grows rings level by level; keeps its lists from one vertex to the next.
class RingGrowth {
 public:
  RingGrowth(const VRKIPolyMesh& mesh, std::uint64_t k) : m_Mesh(mesh), m_Levels(k) {}

  // The next call overwrites the returned list, so the caller has to copy it before.
  const std::vector<int>& Grow(int vertex) {
    m_Ring = m_Frontier = {vertex};
    // An empty frontier means that no further vertex can be reached, so a huge k costs no extra
    // levels.
    for (std::uint64_t level = 0; level < m_Levels && !m_Frontier.empty(); ++level) {
      CollectNeighboursOfFrontier();
      m_Frontier.clear();
      // The reached vertices include the frontier itself and older members; taking the ring away
      // leaves the new ones, so none enters twice. This and the merge below rely on sorted lists.
      std::set_difference(m_Reached.begin(), m_Reached.end(), m_Ring.begin(), m_Ring.end(),
                          std::back_inserter(m_Frontier));
      const auto middle = static_cast<std::ptrdiff_t>(m_Ring.size());
      m_Ring.insert(m_Ring.end(), m_Frontier.begin(), m_Frontier.end());
      std::inplace_merge(m_Ring.begin(), m_Ring.begin() + middle, m_Ring.end());
    }
    return m_Ring;
  }

 private:
  void CollectNeighboursOfFrontier() {
    m_Reached.clear();
    for (const int vertex : m_Frontier)
      for (const int triangle : m_Mesh.GetFacetNeighborsOfVertex(vertex)) {
        const std::array<int, 3> corners = m_Mesh.GetTriangle(triangle);
        m_Reached.insert(m_Reached.end(), corners.begin(), corners.end());
      }
    std::sort(m_Reached.begin(), m_Reached.end());
    m_Reached.erase(std::unique(m_Reached.begin(), m_Reached.end()), m_Reached.end());
  }

  const VRKIPolyMesh& m_Mesh;
  std::uint64_t m_Levels;
  std::vector<int> m_Ring, m_Frontier, m_Reached;  // all sorted
};

}  // namespace

HRESULT VRKPolyMeshKRingOpe::Run() {
  _NbVertices = _Mesh->GetNbVertices();
  _Rings.assign(static_cast<std::size_t>((_NbVertices + kBlockSize - 1) / kBlockSize), {});
  VRKParallelFor(0, static_cast<int>(_Rings.size()), [&](int i) {
    Block& block = _Rings[i];
    RingGrowth growth(*_Mesh, _RingSize);
    const int first = i * kBlockSize + 1, last = std::min(first + kBlockSize - 1, _NbVertices);
    for (int vertex = first; vertex <= last; ++vertex) {
      const std::vector<int>& ring = growth.Grow(vertex);
      block.members.insert(block.members.end(), ring.begin(), ring.end());
      block.ends.push_back(block.members.size());
    }
  });
  return S_OK;
}

std::span<const int> VRKPolyMeshKRingOpe::GetVertexRing(int vertex) const {
  if (vertex < 1 || vertex > _NbVertices) throw std::out_of_range("no ring of this vertex");
  const Block& block = _Rings[(vertex - 1) / kBlockSize];
  const int place = (vertex - 1) % kBlockSize;
  // A ring starts where the one before it ends: with ends 7 and 15, the second ring takes members
  // 7 to 14, which makes 8.
  const std::size_t start = place == 0 ? 0 : block.ends[place - 1];
  return {block.members.data() + start, block.ends[place] - start};
}
