#pragma once

#include <optional>

#include "blocks/drop_path.h"
#include "mesh/mesh_copy.h"
#include "watershed/subdivision.h"

// A copy of a part of a terrain, cut along climbing paths into the pieces between them.
class CatchmentCut {
 public:
  // The drop path knows the terrain. Failures are reported through the caller's run.
  CatchmentCut(const VRKIPolyMesh& terrain, const VRKPolyDropPathOnTerrainOperatorPriv& drop,
               const std::vector<int>& triangles, const OperatorRun& caller);

  // Steps outside the part are ignored.
  void Add(const std::vector<PathElem>& path);
  HRESULT Cut();

  bool HasVertex(int vertex) const { return m_Copy.GetNewVertex(vertex) != 0; }  // of the terrain
  const VRKIPolyMesh& GetMesh() const { return *m_Mesh; }
  // After the cut: the triangles that hang together, and the one of the terrain that a triangle is a part of.
  std::vector<std::vector<int>> FindPieces() const;
  int GetTerrainTriangle(int triangle) const {
    return m_Copy.GetOldNumTriangle(m_ComplexConvex.GetOldTriangle(triangle));
  }
  // Lets the ground down to its own heights, given the terrain with these.
  void RestoreHeights(const VRKIPolyMesh& terrain);

 private:
  std::optional<PathPoint> Localise(PathPoint point) const;
  void Add(const PathElem& element);

  const VRKPolyDropPathOnTerrainOperatorPriv& m_Drop;
  VRKPolyMeshCopyOper m_Copy;
  const VRKPolyPtr<VRKIPolyMesh> m_Mesh;
  std::vector<int> m_NewTriangles;  // by triangle of the terrain
  const OperatorRun& m_Caller;
  const OperatorRun m_Run{"CatchmentCut"};  // without observer: half a cut would serve nobody
  VRKPolyConvexComplexSubdivision m_ComplexConvex;
  struct Chord_t {
    int m_Triangle;
    PathPoint m_From, m_To;
  };
  struct Segment_t {
    std::pair<int, int> m_Edge;
    PathPoint m_From, m_To;
  };
  std::vector<Chord_t> m_Chords;
  std::vector<Segment_t> m_Segments;
  std::vector<std::pair<int, int>> m_ForbiddenEdges;
};
