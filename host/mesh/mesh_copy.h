#pragma once

#include <span>
#include <vector>

#include "../system/hash_table.h"
#include "mesh.h"

// Copies a mesh, or some of its triangles, into a new one without gaps in its numbering. Triangle i of the
// copy is the i-th of the list; vertices are numbered by first appearance, for a whole mesh as in the source.
// Only normals that were given are copied: the others arise anew from the copied triangles, so that the side
// of a cylinder cut out beside its cap gets radial normals at the rim. Costs only the triangles listed.
class VRK_EXPORT VRKPolyMeshCopyOper {
 public:
  // Null for an empty list or one with a bad number.
  VRKPolyPtr<VRKIPolyMesh> Run(const VRKIPolyMesh& source, std::span<const int> triangles);
  VRKPolyPtr<VRKIPolyMesh> Run(const VRKIPolyMesh& source);

  // Numbers of the last copy and its source; 0 = none.
  int GetOldVertex(int v) const { return Get(m_OldVertices, v); }
  int GetNewVertex(int v) const { return m_NewByOld.empty() ? m_NewVertices.Locate(v) : Get(m_NewByOld, v); }
  int GetOldNumTriangle(int t) const { return Get(m_OldTriangles, t); }

 private:
  static int Get(const std::vector<int>& numbers, int i) {
    return i > 0 && i <= static_cast<int>(numbers.size()) ? numbers[i - 1] : 0;
  }

  std::vector<int> m_OldVertices, m_OldTriangles;
  // New numbers by old ones: a table when the copy takes a large share of the source, which is faster, else a
  // map, which costs nothing for the rest of the source.
  std::vector<int> m_NewByOld;
  VRKMapOfIntToInt m_NewVertices;
};

// The same mesh again: every number is kept, gaps included, with given normals and the adjacency already
// made.
struct VRK_EXPORT VRKPolyMeshCopier {
  static VRKPolyPtr<VRKIPolyMesh> Copy(const VRKIPolyMesh& source);
  // Each takes over what the other one held. Lets an edit of several steps be undone: copy, try, swap back.
  static void Swap(VRKIPolyMesh& a, VRKIPolyMesh& b);
};
