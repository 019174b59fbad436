#pragma once

#include "VRKPolyWatershedSegmentationOperator.h"
#include "blocks/flat_area_tilter.h"
#include "blocks/water_parting.h"
#include "watershed/subdivision.h"

class VRKPolyWatershedSegmentationOperatorImpl final : public VRKPolyWatershedSegmentationOperatorPriv {
 public:
  using Data = VRKPolyWatershedSegmentationData_t;
  // A watershed line upwards, from a saddle or from another line.
  struct Flow_t {
    std::vector<PathElem> m_Path;
    std::vector<int> m_PathVertices;  // of the divided terrain: all that lie on the line
  };
  // A piece of a watershed line, from one vertex up to the next.
  struct Reach_t {
    int m_Start;
    std::vector<PathElem> m_Path;
    bool m_IsTaken = false;  // by a line
  };
  struct Saddle_t {
    int m_Vertex;
    std::vector<Slope> m_Descents;  // one per wedge of lower neighbours
  };

  VRKPolyWatershedSegmentationOperatorImpl(const VRKIPolyMesh& terrain, const VRKTolerance& tolerance);

  HRESULT Run(Data& data) override;
  VRKPolyPtr<VRKIPolyMesh> GetMesh() const override { return m_Mesh; }
  void SetObserver(VRKIPolyOperatorObserver* observer) override { m_Run.SetObserver(observer); }
  const VRKTolerance& GetTolerance() const override { return m_Tolerance; }

  HRESULT RunWithoutUnflatten(Data& data) override;
  HRESULT Unflatten(Data& data) override;
  std::vector<std::vector<PathElem>> GetFlows() const override { return m_KeptFlows; }
  int GetNbRemainingTriangles() const override { return m_NbRemainingTriangles; }
  std::unordered_map<int, std::vector<Slope>> GetSlopesAtVertices() const override;
  VRKPolyRidgeValleyOperator* GetRidgeValleyOpe() const override;
  VRKPolyCriticalMorseIndexOperator* GetIndexOpe() const override { return m_IndexOpe.get(); }
  void EnableDegenerateEdges() override { m_CollectsDegenerateEdges = true; }
  void EnableKeepFlows() override { m_KeepsFlows = true; }
  void EnableFlowOpeOption() override {}
  std::set<std::pair<int, int>> GetDegenerateEdges() const override { return m_DegenerateEdges; }

  // After a run: gives vertices of the terrain other heights. Those that the run has added on edges and in
  // triangles follow.
  void SetHeights(std::span<const std::pair<int, double>> heights);

  // After a run, on the tilted terrain before it was cut.
  const VRKPolyDropPathOnTerrainOperatorImpl& GetFlowOpe() const { return *m_FlowOpe; }
  const WaterParting& GetParting() const { return *m_Parting; }
  const std::vector<Flow_t>& GetWatershedLines() const { return m_Flows; }
  const std::vector<Saddle_t>& GetSaddles() const { return m_Saddles; }  // by vertex number
  // The way of the water from a saddle, at the heights that the terrain has now; none when it finds no way.
  // Traced when asked for: level ground has many saddles, and few of their ways are ever needed.
  std::optional<Data::PathFromSaddle> TraceDescent(int saddle, const Slope& descent) const;

 private:
  HRESULT RunSteps(Data& data);  // all of the following, in their order
  HRESULT InitSeeds(Data&);
  HRESULT TracingWatershed(Data&);
  HRESULT MergeFlows(Data&);
  HRESULT InsertPoints(Data&);
  HRESULT MakePolygons(Data&) { return m_ComplexConvex->MakePolygon(); }
  HRESULT InsertEdges(Data&);
  HRESULT Triangulate(Data& data);
  HRESULT SubdivideEdges(Data&);
  HRESULT CollectForbiddenEdges(Data&) { return m_ComplexConvex->GetForbiddenEdges(m_ForbiddenEdges); }
  HRESULT ComputeBasins(Data& data);
  HRESULT EmbeedFlows(Data&);

  void DumpTerrain() const;
  HRESULT RunSubOperators();
  void CollectDegenerateEdges();
  HRESULT FindCriticalVertices();
  HRESULT FindDescents(Saddle_t& saddle);
  std::vector<Slope> FindWaysUp(int vertex) const;
  void AddWaysThroughWedges(int saddle, std::vector<Slope>& ways) const;
  void TraceAscents(int saddle, AtomicMarks& isVisited, std::vector<Reach_t>& reaches) const;
  void ReportCrossings() const;
  Reach_t* FindNext(const Reach_t& reach);
  std::vector<PathElem> JoinReaches(Reach_t& first, bool isWhole);
  int FindBottom(const std::vector<int>& triangles) const;  // where the water of a part of the terrain ends
  bool IsSaddle(int vertex) const;
  int GetKind(int vertex) const;
  // Calls body(element) for each element of each watershed line, until one fails or the observer interrupts.
  template <class Body>
  HRESULT ForEachElement(const char* step, Body&& body);

  std::vector<double> CollectHeights() const;  // by vertex

  const VRKPolyPtr<VRKIPolyMesh> m_Mesh;
  VRKTolerance m_Tolerance;
  OperatorRun m_Run;
  bool m_HasStarted = false, m_HasOwnHeights = false;
  bool m_CollectsDegenerateEdges = false, m_KeepsFlows = false;

  // Written by InitSeeds. All operators but the tilter keep to a copy of the tilted terrain that is not cut.
  std::unique_ptr<VRKPolyFlatAreaTilterImpl> m_Tilter;
  VRKPolyPtr<VRKIPolyMesh> m_TiltedTerrain;
  std::unique_ptr<VRKPolyRingOperatorImpl> m_RingOpe;
  std::unique_ptr<VRKPolySteepestSlopeOperatorImpl> m_SlopeOpe;
  std::unique_ptr<VRKPolyCriticalMorseIndexOperatorImplGen> m_IndexOpe;
  std::unique_ptr<VRKPolyDropPathOnTerrainOperatorImpl> m_FlowOpe;
  std::unique_ptr<WaterParting> m_Parting;
  std::set<std::pair<int, int>> m_DegenerateEdges;
  std::vector<int> m_Minima;
  std::vector<Saddle_t> m_Saddles;

  std::vector<Reach_t> m_Reaches;  // written by TracingWatershed, by start, the steepest first
  // Written by MergeFlows.
  std::vector<Flow_t> m_Flows;
  std::vector<std::vector<PathElem>> m_KeptFlows;

  std::unique_ptr<VRKPolyConvexComplexSubdivision> m_ComplexConvex;
  std::vector<std::pair<int, int>> m_ForbiddenEdges;
  int m_NbRemainingTriangles = 0;
};
