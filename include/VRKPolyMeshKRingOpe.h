#pragma once

#include <cstdint>
#include <span>
#include <vector>

#include "../host/mesh/mesh.h"

// For every vertex the vertices that at most k steps along edges lead to, itself included.
//
//   VRKPolyMeshKRingOpe rings(mesh, 2);
//   if (rings.Run() >= 0) for (int neighbour : rings.GetVertexRing(vertex)) …
//
// About 3k(k + 1) numbers are kept per vertex. Moving vertices does not invalidate them.
class VRK_EXPORT VRKPolyMeshKRingOpe {
 public:
  VRKPolyMeshKRingOpe(const VRKIPolyMesh& mesh, std::uint64_t k);

  HRESULT Run();
  // Increasing numbers, valid until the next Run. Throws std::out_of_range for a vertex that the last Run did
  // not see.
  std::span<const int> GetVertexRing(int vertex) const;

 private:
  // The rings of kBlockSize consecutive vertices, one after the other.
  struct Block {
    std::vector<int> members;
    std::vector<std::size_t> ends;
  };
  static constexpr int kBlockSize = 256;

  std::uint64_t _RingSize;
  std::vector<Block> _Rings;
  int _NbVertices = 0;  // seen by the last Run
  const VRKIPolyMesh* _Mesh;
};
