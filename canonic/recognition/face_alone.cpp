/*
 * Decides on construction whether a face must be copied to lose the vertices that its triangles do
 * not use, and copies it only then.
 */
#include "recognition/face_alone.h"

#include <algorithm>
#include <numeric>

namespace {

bool HasOtherVertices(const VRKIPolySurface& face) {
  std::vector<char> isUsed(static_cast<std::size_t>(face.GetMaxVertexIndex()) + 1);
  for (const int t : face.GetTriangleIterator())
    for (const int v : face.GetTriangle(t)) isUsed[v] = 1;
  // Slot 0 belongs to no vertex, hence the one less: eight used of eight is not fewer than 9 - 1.
  return std::ranges::count(isUsed, 1) < std::ssize(isUsed) - 1;
}

}  // namespace

FaceAlone::FaceAlone(const VRKIPolySurface& face) : m_Face(&face) {
  const int count = face.GetNbTriangles();
  if (count == 0 || face.GetMaxTriangleIndex() != count || !HasOtherVertices(face)) return;
  std::vector<int> triangles(static_cast<std::size_t>(count));
  std::iota(triangles.begin(), triangles.end(), 1);
  m_Copy = m_Copier.Run(face, triangles);
}
