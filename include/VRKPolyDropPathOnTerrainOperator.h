#pragma once

#include <memory>
#include <utility>
#include <vector>

#include "VRKIPolyOperatorObserver.h"
#include "VRKPolyCriticalMorseIndexOperator.h"
#include "VRKPolyRidgeValleyOperator.h"
#include "VRKPolySteepestSlopeOperator.h"

struct VRKPolyWatershedSegmentationData_t;

#pragma push_macro("None")  // Xlib.h defines it
#undef None

// Follows water down a terrain, or climbs against it, from a vertex or any point: across triangles along
// their steepest line, along valley (ridge) edges, until a pit (peak) or the border is reached. Once
// initialised it serves any number of threads.
//
//   auto drop = VRKPolyDropPathOnTerrainOperator::CreateInstance(terrain, tolerance);
//   if (drop->Init() < 0) …
//   std::vector<VRKPolyDropPathOnTerrainOperator::PathElem_t> path;
//   drop->Run(vertex, VRKPolyDropPathOnTerrainOperator::kDescending, path);
class VRK_EXPORT VRKPolyDropPathOnTerrainOperator {
 public:
  static constexpr int kAscending = 0, kDescending = 1;  // the flag of all runs and slopes

  // Where a point lies on the mesh. The same point on an edge has two positions, one per triangle, whose
  // parameters add up to 1.
  struct PointPos_t {
    enum Kind_t { None = -1, InTriangle = 0, OnEdge = 1, OnVertex = 2 };
    int m_Kind = None;
    int m_Index = 0;                     // triangle, or vertex for OnVertex
    int m_CornerI = -1, m_CornerJ = -1;  // on an edge: corners of its ends in the triangle, J next to I
    int m_VertexI = -1, m_VertexJ = -1;  // and their vertices
    double m_Param = -1;                 // weight of the first end
    explicit operator bool() const { return m_Kind != None; }
    bool operator==(const PointPos_t&) const = default;

    static PointPos_t AtVertex(int vertex) { return {OnVertex, vertex}; }
    static PointPos_t Inside(int triangle) { return {InTriangle, triangle}; }
  };
  struct PathPoint_t {
    VRKMathPoint m_Point;
    PointPos_t m_Pos;
  };
  // One step. Each starts where the one before it ends; an end on an inner edge names the triangle that is
  // entered next.
  struct PathElem_t {
    enum Type_t {
      AlongEdge = 0,
      AcrossTriangle = 1,
      ByEnds = 2
    };  // ByEnds: decided by the positions of the two ends
    PathPoint_t m_Start, m_End;
    int m_Type = AlongEdge;
    int m_Triangle = -1;  // that is crossed; −1 along an edge
  };
  // The mesh element that a step or a slope follows.
  struct StepElem_t {
    enum Type_t { None = -1, Edge = 0, Triangle = 1 };
    int m_Type = None;
    int m_Index = 0;      // first vertex of the edge, or triangle
    int m_Other = 0;      // second vertex of the edge
    int m_Corner = -1;    // of a triangle's slope: the corner where the start vertex stands
    double m_Param = -1;  // exit = m_Param · next corner + (1 − m_Param) · the one after it
    VRKMathPoint m_Exit{};
    explicit operator bool() const { return m_Type != None; }
  };
  // A direction that leaves a vertex, a unit vector.
  struct Slope_t {
    StepElem_t m_Elem;
    VRKMathVector m_Direction;
  };

  static std::unique_ptr<VRKPolyDropPathOnTerrainOperator> CreateInstance(const VRKIPolyMesh& mesh,
                                                                          const VRKTolerance& tolerance);
  // On a segmented terrain: water stays in the basin where it starts, and runs along the watershed lines. The
  // mesh is that of the segmentation; a copy of it with the tilted heights, on which the paths lie, is given
  // back. The record is kept by address; one that lacks heights of the mesh gives std::out_of_range.
  static std::unique_ptr<VRKPolyDropPathOnTerrainOperator> CreateInstance(
      const VRKIPolyMesh& mesh, const VRKTolerance& tolerance, const VRKPolyWatershedSegmentationData_t& data,
      VRKPolyPtr<VRKIPolyMesh>& tiltedMesh);
  virtual ~VRKPolyDropPathOnTerrainOperator() = default;

  // The edge that a point lies on, the smaller vertex first; (−1, vertex) for a vertex, (−1, −1) inside a
  // triangle.
  virtual std::pair<int, int> GetEdgeOfPosition(const PathPoint_t& point) const = 0;
  // Operators that are lent, before Init; null is ignored. A ridge/valley operator must know its slope
  // operator.
  virtual void SetSlopeOpe(VRKPolySteepestSlopeOperator* slopes) = 0;
  virtual void SetIndexOpe(VRKPolyCriticalMorseIndexOperator* kinds) = 0;
  virtual void SetRidgeValleyOpe(VRKPolyRidgeValleyOperator* edges) = 0;
  virtual void SetObserver(VRKIPolyOperatorObserver* observer) = 0;
  // Fails where two neighbours run along their edge in the same direction, and on level ground unless that
  // test is off.
  virtual HRESULT Init() = 0;
  // Init has completed, and does nothing from then on: after an edit of the terrain make a new operator. With
  // vertices added, paths fail.
  virtual bool IsComputed() const = 0;
  virtual void ChangeSlopeTestStatus(bool /*isTested*/) {}

  // Steps are appended to the path: none from a vertex on the border or between basins, nor from a point that
  // is not one of the triangle.
  virtual HRESULT Run(int vertex, int flag, std::vector<PathElem_t>& path) const = 0;
  virtual HRESULT Run(const VRKMathPoint& point, int triangle, int flag,
                      std::vector<PathElem_t>& path) const = 0;
};

// What the other terrain operators ask for besides. Both CreateInstance give one: dynamic_cast leads to it.
class VRK_EXPORT VRKPolyDropPathOnTerrainOperatorPriv : public VRKPolyDropPathOnTerrainOperator {
 public:
  explicit VRKPolyDropPathOnTerrainOperatorPriv(const VRKIPolyMesh& mesh) : m_Mesh(mesh) {}
  using VRKPolyDropPathOnTerrainOperator::Run;

  // The same point on an edge as the triangle across sees it; none at the border.
  virtual PointPos_t GetEdgePosition(const PointPos_t& position) const = 0;
  virtual HRESULT Run(const PathPoint_t& start, int flag, std::vector<PathElem_t>& path) const = 0;
  virtual void SetAuxiliaryFlag() = 0;  // without effect
  virtual std::vector<int> GetSingularVertices()
      const = 0;  // at which a steepest line ends or begins; increasing
  virtual std::pair<int, int> GetEdgeOfElem(
      const PathElem_t& elem) const = 0;  // that a step along an edge follows
  virtual bool HasDownSlopes(int vertex) const = 0;
  virtual bool HasUpSlopes(int vertex) const = 0;
  virtual HRESULT GetFirstSlope(int vertex, int flag, Slope_t& slope) const = 0;  // the steepest

  // Snaps a point near a triangle's border onto the side that it lies nearest to, seen from above.
  PathPoint_t GetVertexPositionOnBoundary(const VRKMathPoint& point, int triangle) const;

 protected:
  const VRKIPolyMesh& m_Mesh;
};

#pragma pop_macro("None")
