#pragma once

#include <array>
#include <atomic>
#include <cstdint>
#include <mutex>
#include <span>
#include <vector>

#include "../math/box.h"
#include "../system/export.h"
#include "../system/ref_counted.h"
#include "../system/status.h"
#include "number_iterator.h"

class VRKIPolyMesh;
struct VRKMeshVertices {
  static int Last(const VRKIPolyMesh& mesh);
  static bool IsAlive(const VRKIPolyMesh& mesh, int vertex);
};
struct VRKMeshTriangles {
  static int Last(const VRKIPolyMesh& mesh);
  static bool IsAlive(const VRKIPolyMesh& mesh, int triangle);
};
using VRKIPolySurfaceVertexIterator = VRKNumberIterator<VRKIPolyMesh, VRKMeshVertices>;
using VRKIPolyMeshTriangleIterator = VRKNumberIterator<VRKIPolyMesh, VRKMeshTriangles>;
using VRKIPolySurfaceFacetIterator = VRKIPolyMeshTriangleIterator;

// Triangle mesh that is read by every operator and edited in place by some. Triangles are neighbours where
// they share vertices: points that a file repeats for each triangle, as STL does, get one number first.
// Vertices and triangles are numbered from 1 in order of adding; a number is never given again, and 0 means
// none. Vertices never die, triangles leave a gap. Any other number is harmless: reads give zeros or an empty
// list, edits E_FAIL or 0. No mesh holds a coordinate that is not finite. Edges with more than two triangles,
// neighbours that are turned differently and triangles without area are legal, because they occur in the
// middle of edits.
//
// All reads may run on one mesh from any number of threads; an edit needs the mesh alone. Adjacency and
// normals are made at the first question for them; edits then keep adjacency up to date.
//
//   auto mesh = VRKIPolyMesh::New(points, triangles);      // null when a triangle names an unknown vertex
//   for (int t : mesh->GetTriangleIterator()) area += …
class VRK_EXPORT VRKIPolyMesh final : public VRKPolyRefCounted {
 public:
  static VRKPolyPtr<VRKIPolyMesh> New();
  // Corners from 1. Null, and says where, for an unknown or repeated corner or a coordinate not finite.
  static VRKPolyPtr<VRKIPolyMesh> New(std::span<const VRKMathPoint> points,
                                      std::span<const std::array<int, 3>> triangles);
  void Reserve(int nbVertices, int nbTriangles);

  int GetNbVertices() const { return static_cast<int>(m_Positions.size()) - 1; }
  int GetMaxVertexIndex() const { return GetNbVertices(); }
  int GetNbTriangles() const { return m_NbTriangles; }  // living ones
  int GetMaxTriangleIndex() const { return static_cast<int>(m_Triangles.size()) - 1; }
  bool IsValidVertex(int v) const { return v > 0 && v <= GetMaxVertexIndex(); }
  bool IsValidTriangle(int t) const { return t > 0 && t <= GetMaxTriangleIndex() && m_Triangles[t][0] != 0; }
  VRKIPolySurfaceVertexIterator GetVertexIterator() const { return VRKIPolySurfaceVertexIterator(*this); }
  VRKIPolyMeshTriangleIterator GetTriangleIterator() const { return VRKIPolyMeshTriangleIterator(*this); }
  std::uint64_t GetStamp() const { return m_Stamp; }  // differs between meshes and after every edit

  VRKMathPoint GetVertexPosition(int v) const { return m_Positions[IsValidVertex(v) ? v : 0]; }
  std::array<int, 3> GetTriangle(int t) const {
    return m_Triangles[t > 0 && t <= GetMaxTriangleIndex() ? t : 0];
  }
  std::array<VRKMathPoint, 3> GetTrianglePositions(int t) const {
    const std::array<int, 3> corners = GetTriangle(t);
    return {m_Positions[corners[0]], m_Positions[corners[1]], m_Positions[corners[2]]};
  }
  // A unit vector, or zero where there is none: the one given by SetNormal; without one the mean of the
  // triangle normals weighted by their angles at the vertex.
  VRKMathVector GetNormal(int v) const;
  bool HasGivenNormal(int v) const {
    return v > 0 && v < static_cast<int>(m_IsNormalGiven.size()) && m_IsNormalGiven[v] != 0;
  }
  VRKMathBox GetBoundingBox() const;  // all vertices, isolated ones too

  // Triangles are listed by increasing number; spans are valid until the next edit.
  std::span<const int> GetFacetNeighborsOfVertex(int v) const;
  void GetVertexNeighborsOfVertex(int v, VRKRawCollint& vertices) const;  // increasing numbers
  // Entry k: the lowest other triangle across the side from corner k to k + 1; 0 on a border.
  std::array<int, 3> GetTriangleNeighbors(int t) const;
  // Where this holds, a triangle's neighbours are all that lie across its sides. After edits it may stay
  // false.
  bool HasAtMostTwoTrianglesPerSide() const {
    MakeNeighbours();
    return !m_HasCrowdedSide;
  }
  std::array<int, 2> GetEdgeTrianglePair(int a, int b) const;  // the two lowest triangles, 0 where missing
  void GetEdgeTriangles(int a, int b, VRKRawCollint& triangles) const;
  std::array<int, 2> GetBar(int t, int u) const;  // common edge as it runs in t; 0, 0 without one
  bool IsEdge(int a, int b) const { return GetEdgeTrianglePair(a, b)[0] != 0; }
  bool IsBoundaryVertex(int v) const;       // an end of a boundary edge
  bool IsBoundaryEdge(int a, int b) const;  // exactly one triangle
  bool CheckVertex(int v) const;            // its triangles form one fan
  bool CheckBar(int a, int b) const;        // one triangle, or two that run along it in opposite directions

  int AddVertex(const VRKMathPoint& p);  // 0 when a coordinate is not finite
  int AddTriangle(int a, int b, int c);  // 0 when a corner is unknown or repeated
  HRESULT RemoveTriangle(int t);         // leaves the vertices
  HRESULT SetTriangle(int t, int a, int b, int c);
  // New vertex in the middle; each triangle on the edge keeps its number on the half at a and gets a new one
  // on the half at b. 0 when a–b is no edge.
  int SplitBar(int a, int b);
  HRESULT SetVertexPosition(int v, const VRKMathPoint& p);
  HRESULT SetNormal(int v, const VRKMathVector& n);  // shorter than 0.001: none, the mesh makes its own again

 private:
  friend struct VRKPolyMeshCopier;

  // The triangles of one vertex: a run in the pool.
  struct Row {
    std::uint32_t start = 0, count = 0, room = 0;
  };
  // Tells whether a part that is made on demand stands.
  struct Flag {
    std::atomic<bool> value{false};
    bool IsSet() const { return value.load(std::memory_order_acquire); }
    void Set(bool isSet) { value.store(isSet, std::memory_order_release); }
  };

  VRKIPolyMesh();
  VRKIPolyMesh(const VRKIPolyMesh& other);
  ~VRKIPolyMesh() override = default;

  void MakeRows() const;
  void MakeNeighbours() const;
  void MakeNormals() const;
  void BuildRows() const;
  void CompactPool();

  bool AreCorners(int a, int b, int c) const;
  void NoteEdit();
  std::span<const int> TrianglesAt(int v) const { return {m_Pool.data() + m_Rows[v].start, m_Rows[v].count}; }
  std::span<const int> TrianglesAtEndOf(int a, int b) const;
  void InsertIntoRow(int v, int t);
  void RemoveFromRow(int v, int t);
  void LinkSide(int a, int b);
  void LinkSides(const std::array<int, 3>& corners);

  std::vector<VRKMathPoint> m_Positions;        // entry 0: the origin
  std::vector<std::array<int, 3>> m_Triangles;  // entry 0 and removed ones: 0, 0, 0
  std::vector<std::uint8_t> m_IsNormalGiven;    // by vertex; shorter when the last ones have none
  int m_NbTriangles = 0;
  std::uint64_t m_Stamp;

  mutable std::mutex m_Making;  // held while a part is made on demand
  mutable Flag m_HasRows, m_HasNeighbours, m_HasNormals;
  mutable std::vector<Row> m_Rows;                       // by vertex
  mutable std::vector<int> m_Pool;                       // one ascending run of triangles per vertex
  mutable std::size_t m_NbDeadInPool = 0;                // places whose run has moved away
  mutable std::vector<std::array<int, 3>> m_Neighbours;  // by triangle
  mutable bool m_HasCrowdedSide = false;                 // one of three triangles or more has been met
  // By vertex. Once a normal is given, edits keep the length, so that given ones are read without waiting.
  mutable std::vector<VRKMathVector> m_Normals;
};
using VRKIPolySurface = VRKIPolyMesh;
using VRKPolyMeshImpl = VRKIPolyMesh;

inline int VRKMeshVertices::Last(const VRKIPolyMesh& mesh) {
  return mesh.GetMaxVertexIndex();
}
inline bool VRKMeshVertices::IsAlive(const VRKIPolyMesh&, int) {
  return true;
}
inline int VRKMeshTriangles::Last(const VRKIPolyMesh& mesh) {
  return mesh.GetMaxTriangleIndex();
}
inline bool VRKMeshTriangles::IsAlive(const VRKIPolyMesh& mesh, int t) {
  return mesh.IsValidTriangle(t);
}
