#pragma once

#include <optional>

#include "blocks/drop_path.h"
#include "mesh/mesh_copy.h"
#include "watershed/subdivision.h"

// A copy of a part of a terrain, cut along climbing paths; a flood then finds the ground between them.
class CatchmentCut {
 public:
  // The drop path knows the terrain. Failures are reported through the caller's run.
  CatchmentCut(const VRKIPolyMesh& terrain, const VRKPolyDropPathOnTerrainOperatorPriv& drop,
               const std::vector<int>& triangles, const OperatorRun& caller);

  // Steps outside the part are ignored.
  void Add(const std::vector<PathElem>& path);
  HRESULT Cut();

  // Of a place on the terrain, after the cut; 0 = none.
  int GetVertex(const PathPoint& point) const;
  // The first vertex after a point on an edge of the terrain, towards one of its ends.
  int GetNextVertex(const PathPoint& point, int end) const;
  const VRKIPolyMesh& GetMesh() const { return *m_Mesh; }
  // The triangles that hang together with the seeds.
  std::vector<int> Flood(std::vector<int> seeds) const;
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
