#pragma once

#include "VRKPolyWatershedContributionsOperator.h"
#include "blocks/flat_area_tilter.h"
#include "flows_paths/catchment.h"

// Climbs from vertex to vertex: each climb ends at the first one that it reaches. Downhill a plain drop path.
class ContribFlowOpe final : public VRKPolyDropPathOnTerrainOperatorImpl {
 public:
  // On a tilted terrain. Callers know the triangles as they were before.
  ContribFlowOpe(const VRKIPolyMesh& terrain, const VRKTolerance& tolerance,
                 const VRKPolyFlatAreaTilterImpl& tilter);
  using VRKPolyDropPathOnTerrainOperatorImpl::Run;
  HRESULT Run(const VRKMathPoint& point, int triangle, int flag, std::vector<PathElem>& path) const override {
    return VRKPolyDropPathOnTerrainOperatorImpl::Run(point, FindTriangle(point, triangle), flag, path);
  }
  // Of a triangle that the tilter has split, the part in which the point lies; else the triangle itself.
  int FindTriangle(const VRKMathPoint& point, int triangle) const;

  // The ways up from a vertex between which water comes down to it, in any order.
  std::vector<Slope> GetWaysUp(int vertex) const;
  int GetKind(int vertex) const;

 private:
  std::unique_ptr<VRKPolyVertexSlopeOperator> CreateVertexSlopeOpe() const override;
  bool StopAtVertex(int vertex, const Walk& walk) const override;

  using Split = VRKPolyFlatAreaTilterImpl::SplitTriangle_t;
  VRKHTable_K_D<int, Split> m_Splits;  // by the triangle that is gone
  VRKHTable_K_D<int, int> m_Extra;     // likewise: the one in its place
};

// The lines that bound the ground above a place, a point on a valley edge or a vertex: up along the steepest
// lines to a peak, a pass or the border.
class SidePathTracer {
 public:
  using Path_t = VRKPolyWatershedContributionsOperator::Path_t;
  enum Side { Left = 0, Right = 1 };  // looking uphill

  SidePathTracer(const ContribFlowOpe& drop, Catchment& ground)
      : m_Mesh(drop.GetMesh()), m_Drop(drop), m_Ground(ground) {}

  // Prolongs a climb from the place; on each vertex where it goes on in one of several ways a new path
  // begins.
  HRESULT ComputeSideChain(Side side, Path_t first, std::vector<Path_t>& chain) const;

 private:
  bool IsStopPoint(const PathPoint& point) const;
  Slope ChooseWayUp(Side side, int vertex, const VRKMathPoint& from, const std::vector<Slope>& ways) const;

  const VRKIPolyMesh& m_Mesh;
  const ContribFlowOpe& m_Drop;
  Catchment& m_Ground;
};
