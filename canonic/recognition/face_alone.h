#pragma once

#include "mesh/mesh_copy.h"

// A face as its triangles make it. Faces may come with other vertices, as the groups of a file do with those
// of their whole part: then this is a copy without them, else the face itself, which is borrowed. Triangles
// keep their numbers. A face without triangles, or with gaps between their numbers, stays as it is.
class FaceAlone {
 public:
  explicit FaceAlone(const VRKIPolySurface& face);

  const VRKIPolySurface& Get() const { return m_Copy ? *m_Copy : *m_Face; }
  int GetGivenVertex(int vertex) const { return m_Copy ? m_Copier.GetOldVertex(vertex) : vertex; }

 private:
  const VRKIPolySurface* m_Face;
  VRKPolyMeshCopyOper m_Copier;
  VRKPolyPtr<VRKIPolyMesh> m_Copy;  // null: the face itself
};
