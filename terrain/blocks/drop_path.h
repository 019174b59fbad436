#pragma once

#include <functional>
#include <optional>

#include "blocks/critical_index.h"
#include "blocks/ridge_valley.h"
#include "blocks/vertex_slope_operator.h"

class VRKPolyDropPathOnTerrainOperatorImpl : public VRKPolyDropPathOnTerrainOperatorPriv {
 public:
  VRKPolyDropPathOnTerrainOperatorImpl(const VRKIPolyMesh& mesh, const VRKTolerance& tolerance);

  std::pair<int, int> GetEdgeOfPosition(const PathPoint& point) const override;
  void SetSlopeOpe(VRKPolySteepestSlopeOperator* slopes) override;
  void SetIndexOpe(VRKPolyCriticalMorseIndexOperator* kinds) override;
  void SetRidgeValleyOpe(VRKPolyRidgeValleyOperator* edges) override;
  void SetObserver(VRKIPolyOperatorObserver* observer) override;
  HRESULT Init() override;
  virtual HRESULT InitInternal();  // without announcing; errors may be thrown
  bool IsComputed() const override { return m_Run.IsComputed(); }
  void ChangeSlopeTestStatus(bool isTested) override { m_SlopeTestStatus = isTested; }

  HRESULT Run(int vertex, int flag, std::vector<PathElem>& path) const override;
  HRESULT Run(const VRKMathPoint& point, int triangle, int flag, std::vector<PathElem>& path) const override;
  HRESULT Run(const PathPoint& start, int flag, std::vector<PathElem>& path) const override;
  HRESULT Run(const std::pair<int, int>& edge, int flag,
              std::vector<PathElem>& path) const;  // first along the edge
  HRESULT Run(int vertex, const Slope& first, int flag,
              std::vector<PathElem>& path) const;  // first along the slope
  // How a walk treats the border of the terrain. Without one given it is the operator's own, from the two
  // members below.
  struct BorderRule {
    bool startsOnBoundary = false;     // it may leave a start vertex there
    bool continuesOnBoundary = false;  // it goes on along the border instead of ending there
  };
  HRESULT Run(int vertex, const Slope& first, int flag, std::vector<PathElem>& path,
              const BorderRule& border) const;
  // Ends at the first vertex that it reaches; may start on the border.
  HRESULT ClimbToVertex(int vertex, const Slope& first, std::vector<PathElem>& path) const;
  // Ends early, and gives kHasJoined, at a vertex for which `isPassed` holds. Walks go on alike from there.
  static constexpr HRESULT kHasJoined = 1;
  HRESULT Run(int vertex, int flag, const std::function<bool(int vertex)>& isPassed,
              std::vector<PathElem>& path) const;
  HRESULT Run(const PathPoint& start, int flag, const std::function<bool(int vertex)>& isPassed,
              std::vector<PathElem>& path, const BorderRule& border) const;
  // Walks from starts with the same one go on alike from a vertex.
  virtual int GetContext(const PointPos& /*start*/) const { return 0; }

  PointPos GetEdgePosition(const PointPos& position) const override;
  void SetAuxiliaryFlag() override {}
  std::vector<int> GetSingularVertices() const override { return m_SingularVertices.GetNumbers(); }
  std::pair<int, int> GetEdgeOfElem(const PathElem& elem) const override;
  bool HasDownSlopes(int vertex) const override {
    return m_VertexSlopeOpe && m_VertexSlopeOpe->HasDownSlopes(vertex);
  }
  bool HasUpSlopes(int vertex) const override {
    return m_VertexSlopeOpe && m_VertexSlopeOpe->HasUpSlopes(vertex);
  }
  HRESULT GetFirstSlope(int vertex, int flag, Slope& slope) const override;

  // The element between two consecutive points of a path: its type and, for any type, a triangle that holds
  // both points (0 = none). Needs no Init. Throws VRKError for two points inside one edge.
  std::pair<int, int> GetCommonTriangle(const PathPoint& a, const PathPoint& b) const;
  const VertexSlopes& GetSlopesAtVertices() const { return m_Slopes; }
  VRKPolyRidgeValleyOperator* GetRidgeValleyOpe() const { return m_RidgeValleyOpe; }
  VRKPolyVertexSlopeOperator* GetVertexSlopeOpe() const { return m_VertexSlopeOpe.get(); }
  // A point judged from above and moved onto the triangle: to a corner or side within the resolution, else to
  // its height there. Without a position when it lies outside.
  PathPoint PlaceInTriangle(const VRKMathPoint& point, int triangle) const;
  PointPos GetPointPositionInTriangle(const VRKMathPoint& point, int triangle) const {
    return PlaceInTriangle(point, triangle).m_Pos;
  }

  // Single steps of descending water, for WaterParting. Exits have no position where there is none.
  const VRKIPolyMesh& GetMesh() const { return m_Mesh; }
  bool IsLower(int a, int b) const {
    return VRKPolyRingOperator::LocalCmpPoint(m_Mesh.GetVertexPosition(a), m_Mesh.GetVertexPosition(b));
  }
  bool IsFlat(int triangle) const;  // or without area: crossed in the direction of the last step
  int GetRunoff(int triangle, int side) const;
  PathPoint GetExit(const PathPoint& entry, const VRKMathVector& lastStep) const;
  PathPoint GetExitFromCorner(int triangle, int corner) const;

  // Written by the operators that own this one, never during a run; one that is lent gets its rule with each
  // walk.
  bool m_ContinueOnBoundary = false;
  bool m_StartOnBoundary = false;
  // Overrides how a start point is placed: 0 inside the triangle, 1 at least on an edge, 2 on a vertex, 3 as
  // the resolution says.
  std::function<int(const VRKMathPoint&, int triangle)> m_PositionModeSelector;

 protected:
  // One walk. Its state lives here alone, so that any number of walks share the operator.
  struct Walk {
    int flag;
    PathPoint current;                  // where it stands; without a position it has left the mesh
    std::optional<Slope> firstSlope{};  // serves the first step
    std::optional<std::pair<int, int>> forcedEdge{};  // likewise
    int context = 0;                                  // for derived operators
    const std::function<bool(int)>* isPassed = nullptr;
    BorderRule border{};
    bool endsAtVertex = false;

    std::vector<PathElem> path{};  // its own steps only
    PathPoint last{};              // end of the last step recorded
    PointPos exit{};               // side through which the last crossing left its triangle
    int crossedTriangle = 0;       // by the last step; 0 = it ran along an edge
    StepElem previousElem{};       // what the last step followed
    VRKMathVector previousDirection{1, 0, 0};
  };

  virtual std::unique_ptr<VRKPolyVertexSlopeOperator> CreateVertexSlopeOpe() const;
  virtual HRESULT GetSlopeAtVertex(int vertex, const Walk& walk, Slope& slope) const;
  virtual bool StopAtVertex(int vertex, const Walk& walk) const;
  virtual HRESULT RunInternal(Walk& walk) const { return MainLoop(walk); }
  // The walk does not cross this edge but runs along it.
  virtual bool IsFollowed(const std::pair<int, int>& edge, int flag) const;

  HRESULT MainLoop(Walk& walk) const;
  PathPoint AtVertex(int vertex) const {
    return {m_Mesh.GetVertexPosition(vertex), PointPos::AtVertex(vertex)};
  }
  int GetElemType(const PathPoint& from, const PathPoint& to) const;
  void FollowEdge(int a, int b, int target, Walk& walk) const;
  void FollowEdgeToItsEnd(const PointPos& position, Walk& walk) const;
  bool CrossTriangle(int triangle, int skippedCorner, Walk& walk) const;

  VRKTolerance m_Tolerance;
  double m_Resolution;
  bool m_SlopeTestStatus = true;
  OperatorRun m_Run;
  VRKPolySteepestSlopeOperator* m_SlopeOpe = nullptr;  // own or lent
  VRKPolyCriticalMorseIndexOperator* m_IndexOpe = nullptr;
  VRKPolyRidgeValleyOperator* m_RidgeValleyOpe = nullptr;
  VertexSlopes m_Slopes;
  std::unique_ptr<VRKPolyVertexSlopeOperator> m_VertexSlopeOpe;

 private:
  BorderRule GetOwnBorderRule() const { return {m_StartOnBoundary, m_ContinueOnBoundary}; }
  HRESULT RunGuarded(Walk walk, std::vector<PathElem>& path, const char* text,
                     const BorderRule& border) const;
  PathPoint MoveOntoMesh(const PathPoint& start) const;
  HRESULT RefuseStart() const;  // the mesh has no such vertex, edge or triangle, or has grown since Init
  HRESULT RunSubOperators();
  HRESULT HandleOnVertex(Walk& walk) const;
  HRESULT HandleOnEdge(Walk& walk) const;
  HRESULT HandleOnTriangle(Walk& walk) const;
  HRESULT RecordStep(Walk& walk, bool& isOver) const;
  void MoveToEndOfBorder(Walk& walk) const;
  PathPoint FindExit(int triangle, int skippedCorner, const Walk& walk) const;
  PathPoint FindExitOfFlatTriangle(int triangle, int skippedCorner, const Walk& walk) const;

  std::unique_ptr<VRKPolySteepestSlopeOperatorImpl> m_OwnSlopeOpe;
  std::unique_ptr<VRKPolyCriticalMorseIndexOperatorImplGen> m_OwnIndexOpe;
  std::unique_ptr<VRKPolyRidgeValleyOperatorImpl2> m_OwnRidgeValleyOpe;
  mutable AtomicMarks m_SingularVertices;
};
