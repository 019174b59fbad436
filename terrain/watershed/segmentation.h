#pragma once

#include "VRKPolyWatershedSegmentationOperator.h"
#include "blocks/flat_area_tilter.h"
#include "watershed/subdivision.h"
#include "watershed/watershed_line_operator.h"

class VRKPolyWatershedSegmentationOperatorImpl final : public VRKPolyWatershedSegmentationOperatorPriv {
 public:
  using Data = VRKPolyWatershedSegmentationData_t;
  // A watershed line, from its saddle upwards.
  struct Flow_t {
    std::vector<PathElem> m_Path;
    std::vector<int> m_PathVertices;  // of the divided terrain: all that lie on the line
  };
  struct Saddle_t {
    int m_Vertex;
    std::vector<Slope> m_Ascents, m_Descents;   // one per wedge of higher or lower neighbours
    std::vector<Data::PathFromSaddle> m_Paths;  // along the descents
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

  const std::vector<Flow_t>& GetWatershedLines() const { return m_Flows; }
  const std::vector<Saddle_t>& GetSaddles() const { return m_Saddles; }  // by vertex number
  // The saddles whose water reaches a minimum first (−1: none) and their heights above it.
  const std::map<int, std::map<int, double>>& GetSaddlesByBottom() const { return m_SaddlesByBottom; }

 private:
  // The steps of a run, in their order.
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
  HRESULT FindStartSlopes(Saddle_t& saddle);
  void TraceAscents(const Saddle_t& saddle, std::vector<Flow_t>& flows) const;
  void TraceDescents(Saddle_t& saddle) const;
  int FindBottom(int vertex) const;  // where its water ends
  bool IsSaddle(const PathPoint& point) const;
  int GetKind(int vertex) const;
  // Calls body(element) for each element of each watershed line, until one fails or the observer interrupts.
  template <class Body>
  HRESULT ForEachElement(const char* step, Body&& body);

  std::vector<double> CollectHeights() const;  // by vertex
  void RestorePaths();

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
  std::unique_ptr<WatershedLineOperator> m_FlowOpe;
  std::set<std::pair<int, int>> m_DegenerateEdges;
  std::vector<int> m_Minima;
  std::vector<Saddle_t> m_Saddles;

  // Written by TracingWatershed; MergeFlows cuts the flows.
  std::vector<Flow_t> m_Flows;
  std::vector<std::vector<PathElem>> m_KeptFlows;
  std::map<int, std::map<int, double>> m_SaddlesByBottom;

  std::unique_ptr<VRKPolyConvexComplexSubdivision> m_ComplexConvex;
  std::vector<std::pair<int, int>> m_ForbiddenEdges;
  int m_NbRemainingTriangles = 0;
};
