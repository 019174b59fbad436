#pragma once

#include <array>
#include <cstdint>
#include <functional>

#include "VRKPolyWatershedSegmentationData.h"
#include "blocks/operator_run.h"

int FindLargestTriangle(const VRKIPolyMesh& mesh, const std::vector<int>& triangles);  // seen from above

// Floods a terrain up to given mesh edges, the watershed lines, and fills the record with the basins that
// these enclose and their frontiers.
class VRKPolyWatershedBoundaryOpe {
 public:
  // The forbidden edges in any order; those that are no edges of the mesh are ignored.
  VRKPolyWatershedBoundaryOpe(const VRKIPolyMesh& mesh,
                              const std::vector<std::pair<int, int>>& forbiddenEdges, const OperatorRun& run);

  // The triangles that hang together with the given ones, increasing; none that an earlier call has reached.
  // The flood goes round edges with more than two triangles, as round the forbidden ones, and prints that it
  // met some.
  std::vector<int> FillTriangleSet(std::vector<int> triangles);
  // The bottom to which a part of the terrain drains that no minimum reaches; 0 = not known.
  using FindBottom_t = std::function<int(const std::vector<int>& triangles)>;
  // One basin per minimum. Triangles that no minimum reaches are counted; each part of them joins the basin
  // of its bottom, by default its lowest vertex.
  HRESULT Run(const std::vector<int>& minima, VRKPolyWatershedSegmentationData_t& data,
              int& nbRemainingTriangles, const FindBottom_t& findBottom = {});

 private:
  using Data = VRKPolyWatershedSegmentationData_t;
  struct BoundaryEdge_t {
    std::array<int, 2> m_Basins;  // the smaller id first
    int m_From, m_To;             // as the edge runs in the triangle of the first basin
  };
  // What a side of a triangle is to the flood.
  enum SideMark : std::uint8_t { Open = 0, Barrier = 1, NonManifold = 2 };

  void FloodFromMinima(const std::vector<int>& minima, Data& data);
  void FloodRemaining(const FindBottom_t& findBottom, Data& data);
  bool GoesOn(std::size_t nbSteps);
  void MarkSides(int a, int b, SideMark mark);
  int FindLowestVertex(const std::vector<int>& triangles) const;
  void AddBasin(int id, std::vector<int> triangles, Data& data) const;
  int CountRemaining(const Data& data) const;
  HRESULT ExportRemaining(const Data& data) const;
  std::vector<BoundaryEdge_t> FindBoundaryEdges(const Data& data) const;
  void MakeFrontiers(std::vector<BoundaryEdge_t> edges, Data& data) const;

  const VRKIPolyMesh& m_Mesh;
  const OperatorRun& m_Run;
  std::vector<std::array<SideMark, 3>> m_Sides;  // by triangle
  std::vector<bool> m_IsReached;                 // by triangle
  std::size_t m_NbSteps = 0, m_NbStepsDone = 0;  // for the progress display: minima and triangles
};
