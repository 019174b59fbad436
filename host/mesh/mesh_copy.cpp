/*
 * Builds new meshes from existing ones in two ways. The operator's runs collect points and corners
 * under new numbers, keep the old-to-new tables for later lookups, and pass both to New, after
 * which given normals are set again. The copier instead works on the mesh's private members, so
 * numbering and adjacency stay as they were.
 */
#include "mesh/mesh_copy.h"

#include <algorithm>
#include <numeric>

namespace {

// New numbers points in the order they are passed, so entry i of the list is vertex i + 1 of the
// copy.
void CopyGivenNormals(const VRKIPolyMesh& source, const std::vector<int>& oldVertices, VRKIPolyMesh& copy) {
  for (std::size_t i = 0; i < oldVertices.size(); ++i)
    if (source.HasGivenNormal(oldVertices[i]))
      copy.SetNormal(static_cast<int>(i) + 1, source.GetNormal(oldVertices[i]));
}

}  // namespace

VRKPolyPtr<VRKIPolyMesh> VRKPolyMeshCopyOper::Run(const VRKIPolyMesh& source,
                                                  std::span<const int> triangles) {
  // Cleared before the list is checked, so after a refused list the lookups answer 0 instead of
  // numbers from an earlier run.
  m_OldVertices.clear();
  m_NewByOld.clear();
  m_OldTriangles.clear();
  m_NewVertices.RemoveAll();
  const auto isValid = [&](int t) { return source.IsValidTriangle(t); };
  if (triangles.empty() || !std::all_of(triangles.begin(), triangles.end(), isValid)) return {};
  const auto nbSourceVertices = static_cast<std::size_t>(source.GetNbVertices());
  // With 1000 source vertices, 250 triangles choose the table and 249 the map. A table that is not
  // empty is also what tells GetNewVertex which of the two to read.
  if (triangles.size() >= nbSourceVertices / 4)
    m_NewByOld.resize(nbSourceVertices);
  else
    m_NewVertices = VRKMapOfIntToInt(static_cast<int>(triangles.size() / 2) + 3);

  std::vector<VRKMathPoint> points;
  std::vector<std::array<int, 3>> corners;
  corners.reserve(triangles.size());
  for (const int t : triangles) {
    std::array<int, 3> copied = source.GetTriangle(t);
    for (int& v : copied) {
      // Triangles (5, 9, 7) and (9, 5, 8) become (1, 2, 3) and (2, 1, 4), with 5, 9, 7, 8 as old
      // vertices.
      int copy = GetNewVertex(v);
      if (copy == 0) {
        points.push_back(source.GetVertexPosition(v));
        m_OldVertices.push_back(v);
        copy = static_cast<int>(points.size());
        if (m_NewByOld.empty())
          m_NewVertices.Insert(v, copy);
        else
          m_NewByOld[v - 1] = copy;
      }
      v = copy;
    }
    corners.push_back(copied);
  }
  m_OldTriangles.assign(triangles.begin(), triangles.end());
  VRKPolyPtr<VRKIPolyMesh> copy = VRKIPolyMesh::New(points, corners);
  CopyGivenNormals(source, m_OldVertices, *copy);
  return copy;
}

VRKPolyPtr<VRKIPolyMesh> VRKPolyMeshCopyOper::Run(const VRKIPolyMesh& source) {
  m_NewVertices.RemoveAll();
  m_OldVertices.resize(static_cast<std::size_t>(source.GetNbVertices()));
  std::iota(m_OldVertices.begin(), m_OldVertices.end(), 1);
  // Isolated vertices are copied too, so old and new vertex numbers are equal and one list serves
  // both directions. Only triangles close their gaps.
  m_NewByOld = m_OldVertices;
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

// Goes member by member because the mutex and the atomic flags cannot be swapped; each mesh keeps
// its own mutex. The stamp moves with the contents it describes. A member added to the mesh must
// be added here, or the two halves no longer match.
void VRKPolyMeshCopier::Swap(VRKIPolyMesh& a, VRKIPolyMesh& b) {
  const auto swapFlags = [](VRKIPolyMesh::Flag& f, VRKIPolyMesh::Flag& g) {
    const bool isSet = f.IsSet();
    f.Set(g.IsSet());
    g.Set(isSet);
  };
  std::swap(a.m_Positions, b.m_Positions);
  std::swap(a.m_Triangles, b.m_Triangles);
  std::swap(a.m_IsNormalGiven, b.m_IsNormalGiven);
  std::swap(a.m_NbTriangles, b.m_NbTriangles);
  std::swap(a.m_Stamp, b.m_Stamp);
  swapFlags(a.m_HasRows, b.m_HasRows);
  swapFlags(a.m_HasNeighbours, b.m_HasNeighbours);
  swapFlags(a.m_HasNormals, b.m_HasNormals);
  std::swap(a.m_Rows, b.m_Rows);
  std::swap(a.m_Pool, b.m_Pool);
  std::swap(a.m_NbDeadInPool, b.m_NbDeadInPool);
  std::swap(a.m_Neighbours, b.m_Neighbours);
  std::swap(a.m_HasCrowdedSide, b.m_HasCrowdedSide);
  std::swap(a.m_Normals, b.m_Normals);
}
