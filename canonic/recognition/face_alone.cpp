#include "recognition/face_alone.h"

#include <numeric>

namespace {

bool HasOtherVertices(const VRKIPolySurface& face) {
  if (face.GetMaxVertexIndex() != face.GetNbVertices()) return true;
  for (const int v : face.GetVertexIterator())
    if (face.GetFacetNeighborsOfVertex(v).empty()) return true;
  return false;
}

}  // namespace

FaceAlone::FaceAlone(const VRKIPolySurface& face) : m_Face(&face) {
  const int count = face.GetNbTriangles();
  if (count == 0 || face.GetMaxTriangleIndex() != count || !HasOtherVertices(face)) return;
  std::vector<int> triangles(static_cast<std::size_t>(count));
  std::iota(triangles.begin(), triangles.end(), 1);
  m_Copy = m_Copier.Run(face, triangles);
}
