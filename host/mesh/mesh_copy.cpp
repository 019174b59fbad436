#include "mesh/mesh_copy.h"

#include <numeric>

namespace {

void CopyGivenNormals(const VRKIPolyMesh& source, const std::vector<int>& oldVertices, VRKIPolyMesh& copy) {
  for (std::size_t i = 0; i < oldVertices.size(); ++i)
    if (source.HasGivenNormal(oldVertices[i]))
      copy.SetNormal(static_cast<int>(i) + 1, source.GetNormal(oldVertices[i]));
}

}  // namespace

VRKPolyPtr<VRKIPolyMesh> VRKPolyMeshCopyOper::Run(const VRKIPolyMesh& source,
                                                  std::span<const int> triangles) {
  m_IsWhole = false;
  m_OldVertices.clear();
  m_OldTriangles.clear();
  m_NewVertices = VRKMapOfIntToInt(static_cast<int>(triangles.size() / 2) + 3);
  if (triangles.empty()) return {};

  std::vector<VRKMathPoint> points;
  std::vector<std::array<int, 3>> corners;
  corners.reserve(triangles.size());
  for (const int t : triangles) {
    if (!source.IsValidTriangle(t)) return {};
    std::array<int, 3> copied = source.GetTriangle(t);
    for (int& v : copied) {
      const int next = static_cast<int>(points.size()) + 1;
      if (m_NewVertices.Insert(v, next)) {
        points.push_back(source.GetVertexPosition(v));
        m_OldVertices.push_back(v);
        v = next;
      } else {
        v = m_NewVertices.Locate(v);
      }
    }
    corners.push_back(copied);
  }
  m_OldTriangles.assign(triangles.begin(), triangles.end());
  VRKPolyPtr<VRKIPolyMesh> copy = VRKIPolyMesh::New(points, corners);
  CopyGivenNormals(source, m_OldVertices, *copy);
  return copy;
}

VRKPolyPtr<VRKIPolyMesh> VRKPolyMeshCopyOper::Run(const VRKIPolyMesh& source) {
  m_IsWhole = true;
  m_NewVertices.RemoveAll();
  m_OldVertices.resize(static_cast<std::size_t>(source.GetNbVertices()));
  std::iota(m_OldVertices.begin(), m_OldVertices.end(), 1);
  m_OldTriangles.clear();
  std::vector<VRKMathPoint> points;
  points.reserve(m_OldVertices.size());
  for (const int v : m_OldVertices) points.push_back(source.GetVertexPosition(v));
  std::vector<std::array<int, 3>> corners;
  corners.reserve(static_cast<std::size_t>(source.GetNbTriangles()));
  for (const int t : source.GetTriangleIterator()) {
    corners.push_back(source.GetTriangle(t));
    m_OldTriangles.push_back(t);
  }
  VRKPolyPtr<VRKIPolyMesh> copy = VRKIPolyMesh::New(points, corners);
  CopyGivenNormals(source, m_OldVertices, *copy);
  return copy;
}

VRKPolyPtr<VRKIPolyMesh> VRKPolyMeshCopier::Copy(const VRKIPolyMesh& source) {
  return VRKPolyPtr<VRKIPolyMesh>(new VRKIPolyMesh(source));
}
