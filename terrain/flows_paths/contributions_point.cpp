// The ground that drains to a point on a valley or to a vertex: between the lines that climb from it on both
// sides, and the watershed lines.
#include <algorithm>

#include "blocks/flat_area_tilter.h"
#include "blocks/plan_angle.h"
#include "blocks/saddle_wedges.h"
#include "flows_paths/basin_triangles.h"
#include "flows_paths/catchment_cut.h"
#include "flows_paths/side_paths.h"
#include "mesh/facet_geometry.h"
#include "system/output.h"
#include "watershed/basins.h"
#include "watershed/segmentation.h"

namespace {

// Answers for one point after another on a tilted copy of the terrain that Init prepares once. Run
// brings the point to a vertex or a valley edge, traces the lines that climb on both sides of its
// ground, and has FillArea cut the basins there and choose the pieces. The lines and the choice of
// pieces rest on the tilted heights; the area handed back has the terrain's own.
class VRKPolyWatershedContributionsOperator_Point final : public VRKPolyWatershedContributionsOperatorPriv {
 public:
  VRKPolyWatershedContributionsOperator_Point(const VRKIPolyMesh& mesh, const VRKTolerance& tolerance)
      : VRKPolyWatershedContributionsOperatorPriv(mesh), m_Tolerance(tolerance) {}
  using VRKPolyWatershedContributionsOperator::Run;

  void SetObserver(VRKIPolyOperatorObserver* observer) override { m_Run.SetObserver(observer); }
  HRESULT Init() override;
  HRESULT Run(const VRKMathPoint& point, int triangle, VRKPolyPtr<VRKIPolyMesh>& area,
              ContributionPaths_t& paths) override;
  VRKPolyDropPathOnTerrainOperator* GetFlowOpe() const override { return m_FlowOpe.get(); }
  VRKPolyDropPathOnTerrainOperator::PathPoint_t GetVertexPositionOnBoundary(const VRKMathPoint& point,
                                                                            int triangle) const override {
    if (!m_FlowOpe) return {};
    return m_FlowOpe->GetVertexPositionOnBoundary(point, m_FlowOpe->FindTriangle(point, triangle));
  }
  // Matters just for points inside a triangle: Run then moves them to its boundary instead of
  // following their line of water uphill.
  void EnableSnappingOnTriangleBoundary() override { m_IsSnapping = true; }

 private:
  using Area = VRKPolyPtr<VRKIPolyMesh>;

  HRESULT TiltTerrain(VRKIPolyOperatorObserver& watch);
  HRESULT MakeFlowOpe(VRKIPolyOperatorObserver& watch);
  HRESULT TraceUpFlows(PathPoint& place, ContributionPaths_t& paths) const;
  HRESULT RunForPosition(const PathPoint& place, Area& area, ContributionPaths_t& paths) const;
  HRESULT RunForValley(const PathPoint& place, Area& area, ContributionPaths_t& paths) const;
  HRESULT RunForVertex(PathPoint place, Area& area, ContributionPaths_t& paths) const;
  Catchment GetGroundAbove(const PathPoint& place) const {
    return {m_Watershed->GetFlowOpe(), m_Watershed->GetParting(), place};
  }
  bool ComesFrom(int source, const PathPoint& place) const;
  HRESULT FindSides(int vertex, Catchment& ground, std::vector<SidePaths_t>& sides) const;
  HRESULT FillArea(const PathPoint& place, Catchment& ground, Area& area) const;
  void PrintCounts(const char* method, const SidePaths_t& sides) const;

  const VRKTolerance m_Tolerance;
  OperatorRun m_Run{"VRKPolyWatershedContributionsOperator_Point"};
  bool m_IsSnapping = false;

  // Written by Init. The terrain with its level areas tilted, and the same with its own heights.
  VRKPolyPtr<VRKIPolyMesh> m_Terrain, m_OwnTerrain;
  std::unique_ptr<VRKPolyFlatAreaTilterImpl> m_Tilter;
  std::unique_ptr<VRKPolyWatershedSegmentationOperatorImpl> m_Watershed;
  VRKPolyWatershedSegmentationData_t m_Basins;
  std::optional<BasinTriangles> m_BasinTriangles;
  // Stays empty until Init has gone through, and Run takes that as the sign that nothing is ready.
  // Being declared last, it is destroyed before the terrain, the tilter and the segmentation that
  // it was set up with.
  std::unique_ptr<ContribFlowOpe> m_FlowOpe;
};

using PointOpe = VRKPolyWatershedContributionsOperator_Point;

// The order is fixed: the segmentation needs slopes on level ground, and the flow operator borrows
// from the segmentation. An interruption also returns S_OK but leaves m_FlowOpe empty, so a later
// Run fails, while another call of Init starts again with the tilting. After a success further
// calls return at once.
HRESULT PointOpe::Init() {
  if (m_FlowOpe) return S_OK;
  m_Run.Begin("Init");
  InterruptionWatch watch(m_Run);
  if (TiltTerrain(watch) < 0) return m_Run.Fail(33, "Init", " : error in VRKPolyFlatAreaTilter::Run");
  if (m_Run.IsInterrupted()) return S_OK;

  m_Watershed = std::make_unique<VRKPolyWatershedSegmentationOperatorImpl>(*m_Terrain, m_Tolerance);
  m_Watershed->SetObserver(&watch);
  const HRESULT status = m_Watershed->Run(m_Basins);
  // The watch ends with Init while the segmentation lives on, and would be left with a pointer to
  // a dead object.
  m_Watershed->SetObserver(nullptr);
  if (status < 0) return m_Run.Fail(42, "Init", " : error in the watershed segmentation");
  if (m_Run.IsInterrupted()) return S_OK;
  m_BasinTriangles.emplace(*m_Terrain, m_Basins);
  if (m_BasinTriangles->Init() < 0) return E_FAIL;
  return MakeFlowOpe(watch);
}

HRESULT PointOpe::TiltTerrain(VRKIPolyOperatorObserver& watch) {
  m_Terrain = VRKPolyMeshCopier::Copy(m_Mesh);
  m_Tilter = std::make_unique<VRKPolyFlatAreaTilterImpl>(*m_Terrain, m_Tolerance);
  m_Tilter->SetObserver(&watch);
  const HRESULT status = m_Tilter->RunImpl();
  m_Tilter->SetObserver(nullptr);
  // Copied from the working terrain and not from m_Mesh, so that both have the same triangles and
  // vertices, whatever the tilter did to them. FillArea takes heights from this copy for a mesh
  // that was cut out of the other.
  m_OwnTerrain = VRKPolyMeshCopier::Copy(*m_Terrain);
  m_Tilter->RestoreHeights(*m_OwnTerrain);
  return status;
}

// The segmentation has left the terrain as it was, so that its operators serve here too.
HRESULT PointOpe::MakeFlowOpe(VRKIPolyOperatorObserver& watch) {
  auto drop = std::make_unique<ContribFlowOpe>(*m_Terrain, m_Tolerance, *m_Tilter);
  drop->SetObserver(&watch);
  // Sharing these two lets the flow operator judge vertices and edges just as the segmentation
  // did, so that the lines it traces fit the basins. They are set before its Init.
  drop->SetIndexOpe(m_Watershed->GetIndexOpe());
  drop->SetRidgeValleyOpe(m_Watershed->GetRidgeValleyOpe());
  drop->ChangeSlopeTestStatus(false);
  drop->m_StartOnBoundary = true;  // places on the border have ground too
  const HRESULT status = drop->Init();
  drop->SetObserver(nullptr);
  if (status < 0) {
    m_Run.ReportError(kInit);
    return E_FAIL;
  }
  // Handed over only when complete; an operator whose Init was cut short is dropped here.
  if (!m_Run.IsInterrupted()) m_FlowOpe = std::move(drop);
  return S_OK;
}

// Lines are appended to paths, which is not emptied first, and a run that fails may leave the line
// that it followed uphill in it.
HRESULT PointOpe::Run(const VRKMathPoint& point, int startTriangle, VRKPolyPtr<VRKIPolyMesh>& area,
                      ContributionPaths_t& paths) {
  m_Run.Begin();
  if (!m_FlowOpe) {
    m_Run.ReportError(kNoSubOperator);
    return E_FAIL;
  }
  const std::string line(55, '-');
  VRKHVMOutput::GetOut() << line << "\n";
  m_Run.Print("Run", " CONTRIBUTOR INPUT ");
  m_Run.Print("Run", " START TRIANGLE : " + std::to_string(startTriangle));
  VRKHVMOutput::GetOut() << "VRKPolyWatershedContributionsOperator_Point::Run START POINT : " << point.x
                         << "," << point.y << "," << point.z << "\n"
                         << line << "\n";

  const int triangle = m_FlowOpe->FindTriangle(point, startTriangle);
  if (!m_Terrain->IsValidTriangle(triangle)) return m_Run.Fail(kMeshQuery, "Run", " : unknown triangle");
  PathPoint place = m_FlowOpe->PlaceInTriangle(point, triangle);
  if (!place.m_Pos) return m_Run.Fail(kNoKind, "Run", " : the point lies outside its triangle");
  if (m_IsSnapping && place.m_Pos.m_Kind == PointPos::InTriangle)
    place = m_FlowOpe->GetVertexPositionOnBoundary(point, triangle);
  // A point inside a triangle is replaced by the vertex where its water begins. For example, if
  // the line from the point climbs to vertex 7, that line goes to paths.Flows and the area is the
  // one that vertex 7 would get.
  if (place.m_Pos.m_Kind == PointPos::InTriangle && TraceUpFlows(place, paths) < 0) return E_FAIL;
  return RunForPosition(place, area, paths);
}

// To a point inside a triangle, and to most vertices, water comes down one line only. When the line begins at
// a vertex, what drains to that one is the answer.
HRESULT PointOpe::TraceUpFlows(PathPoint& place, ContributionPaths_t& paths) const {
  Path_t path;
  if (m_FlowOpe->Run(place, VRKPolyDropPathOnTerrainOperator::kAscending, path) < 0) {
    m_Run.ReportError(kRun);
    return E_FAIL;
  }
  const PathPoint top = path.empty() ? place : path.back().m_End;
  // Climbing to a vertex does not prove that its water comes back the same way, since it may leave
  // the vertex on another side. So the way down is checked before the vertex stands in for the
  // place. An empty path has no source either.
  const bool hasSource =
      !path.empty() && top.m_Pos.m_Kind == PointPos::OnVertex && ComesFrom(top.m_Pos.m_Index, place);
  // Stored before the check, so that the caller gets the line even when the run fails. The end
  // point was copied above and outlives the move.
  if (!path.empty()) paths.Flows.push_back(std::move(path));
  if (!hasSource) return m_Run.Fail(6, "TraceUpFlows", " : no ground drains to the start point");
  place = top;
  return S_OK;
}

// Inside a triangle the line down from the source must itself run through the place, so its
// elements in that triangle are searched. For a vertex or an edge the catchment of the place
// decides.
bool PointOpe::ComesFrom(int source, const PathPoint& place) const {
  if (place.m_Pos.m_Kind != PointPos::InTriangle) return GetGroundAbove(place).TakesFrom(source);
  Path_t path;  // to the next vertex, which lies below the place
  m_FlowOpe->Run(
      source, VRKPolyDropPathOnTerrainOperator::kDescending, [&](int v) { return v != source; }, path);
  return std::any_of(path.begin(), path.end(), [&](const PathElem& element) {
    return element.m_Triangle == place.m_Pos.m_Index && LiesInside(element, place);
  });
}

HRESULT PointOpe::RunForPosition(const PathPoint& place, Area& area, ContributionPaths_t& paths) const {
  if (place.m_Pos.m_Kind == PointPos::OnVertex) return RunForVertex(place, area, paths);
  if (place.m_Pos.m_Kind != PointPos::OnEdge) return E_FAIL;
  // Water gathers along a valley edge, which has ground on both sides to bound. Another edge ends
  // in an error, not in an empty area.
  if (m_FlowOpe->GetRidgeValleyOpe()->IsValleyEdge(m_FlowOpe->GetEdgeOfPosition(place)))
    return RunForValley(place, area, paths);
  return m_Run.Fail(4, "Run", " : start point lies on an edge that is not a valley");
}

void PointOpe::PrintCounts(const char* method, const SidePaths_t& sides) const {
  m_Run.Print(method, " : Left  -> Nb path = " + std::to_string(sides[SidePathTracer::Left].size()));
  m_Run.Print(method, " : Right -> Nb path = " + std::to_string(sides[SidePathTracer::Right].size()));
}

HRESULT PointOpe::RunForValley(const PathPoint& place, Area& area, ContributionPaths_t& paths) const {
  const auto [a, b] = m_FlowOpe->GetEdgeOfPosition(place);
  const VRKMathPoint atA = m_Terrain->GetVertexPosition(a), atB = m_Terrain->GetVertexPosition(b);
  // Turned to point up the valley whichever way the edge is stored, so that left and right are
  // those of someone looking uphill.
  const VRKMathVector uphill = VRKPolyRingOperator::LocalCmpPoint(atA, atB) ? atB - atA : atA - atB;

  // Triangles of one side run along the valley in the same direction, also those without area.
  const auto findSide = [&](const PointPos& position) {
    const int third = VRKFacetThirdVertex(m_Terrain->GetTriangle(position.m_Index), a, b);
    // With uphill (0, 1) and the third corner at (-1, 0) from atA, the product is 0 * 0 - 1 * (-1)
    // = 1, hence left. Measuring from atA does for both directions, as the sign is the same from
    // any point of the edge.
    const bool isLeft = Cross(uphill, m_Terrain->GetVertexPosition(third) - atA).z > 0;
    return isLeft ? SidePathTracer::Left : SidePathTracer::Right;
  };

  Catchment ground = GetGroundAbove(place);
  const SidePathTracer tracer(*m_FlowOpe, ground);
  SidePaths_t sides;
  // The same point is taken once in each of the two triangles at the edge. The triangle decides on
  // which side the line climbs, so the two rounds give the left and the right chain, in whatever
  // order they come.
  for (const PointPos& position : {place.m_Pos, GetTwinPosition(*m_Terrain, place.m_Pos)}) {
    const SidePathTracer::Side side = findSide(position);
    Path_t path;
    if (m_FlowOpe->Run(PathPoint{place.m_Point, position}, VRKPolyDropPathOnTerrainOperator::kAscending,
                       path) < 0 ||
        path.empty() || tracer.ComputeSideChain(side, std::move(path), sides[side]) < 0)
      return m_Run.Fail(kRun, "RunForValley",
                        side == SidePathTracer::Left ? " : error in Compute left side "
                                                     : " : error in Compute right side ");
  }
  PrintCounts("RunForValley", sides);
  if (FillArea(place, ground, area) < 0) return E_FAIL;
  // Added only once the area is there: a run that fails leaves no sides behind.
  paths.Sides.push_back(std::move(sides));
  return S_OK;
}

// Of the ground between the outermost ways up into each run of higher neighbours; a run with a single way has
// no water.
HRESULT PointOpe::FindSides(int vertex, Catchment& ground, std::vector<SidePaths_t>& sides) const {
  Slope outflow;
  if (m_FlowOpe->GetFirstSlope(vertex, VRKPolyDropPathOnTerrainOperator::kDescending, outflow) < 0)
    return S_OK;
  // Angles count from the outflow, which goes down and so lies outside each run of higher
  // neighbours. From a fixed axis, a run from 350 through 0 to 10 degrees would have its ends
  // swapped.
  const AngleFrom angleOf(outflow.m_Direction);
  const SidePathTracer tracer(*m_FlowOpe, ground);
  VRKPolyRingOperatorImpl rings(*m_Terrain);
  // A saddle has several runs of higher neighbours, with lower ones between them, and each gets
  // its own pair of sides.
  for (const auto& higher : rings.GetWedges(vertex, rings.GetDecomposedOneRing(vertex), 0).parts) {
    std::vector<Slope> ways;
    m_FlowOpe->GetVertexSlopeOpe()->GetSlopesAtVertex(
        vertex, GetWayUp(higher, VRKPolyCriticalMorseIndexOperator::Regular), 0, ways);
    if (ways.size() < 2) {
      m_Run.Print("InitSlopeForVertex", " : not enough slop on ring part");
      // Not an error. If all runs are passed over, sides stays empty and RunForVertex goes on
      // uphill.
      continue;
    }
    // The smallest angle is the rightmost way and the largest the leftmost: of ways at 100, 170
    // and 250 degrees, 100 and 250 are followed, and 170 lies within the ground.
    const auto [rightmost, leftmost] = std::minmax_element(
        ways.begin(), ways.end(),
        [&](const Slope& a, const Slope& b) { return angleOf(a.m_Direction) < angleOf(b.m_Direction); });
    SidePaths_t ofRun;
    for (const auto side : {SidePathTracer::Left, SidePathTracer::Right}) {
      Path_t path;
      if (m_FlowOpe->Run(vertex, side == SidePathTracer::Left ? *leftmost : *rightmost,
                         VRKPolyDropPathOnTerrainOperator::kAscending, path) < 0 ||
          path.empty() || tracer.ComputeSideChain(side, std::move(path), ofRun[side]) < 0)
        return m_Run.Fail(kRun, "RunForVertex", " : error in Compute left path ");
    }
    PrintCounts("RunForVertex", ofRun);
    sides.push_back(std::move(ofRun));
  }
  return S_OK;
}

// A vertex to which a line of water comes passes the question on to where that begins.
HRESULT PointOpe::RunForVertex(PathPoint place, Area& area, ContributionPaths_t& paths) const {
  // Each further round starts at the vertex where an ascending line ended, and so climbs. It ends
  // with an area, or with an error when no source is found.
  for (;;) {
    const int vertex = place.m_Pos.m_Index, kind = m_FlowOpe->GetKind(vertex);
    const bool isPit = kind == VRKPolyCriticalMorseIndexOperator::Minimum ||
                       kind == VRKPolyCriticalMorseIndexOperator::BoundaryMinimum;
    Catchment ground = GetGroundAbove(place);
    std::vector<SidePaths_t> sides;  // none round a pit
    if (!isPit && FindSides(vertex, ground, sides) < 0) return E_FAIL;
    // A pit has no sides either, but there that means ground all round, so it must not be sent
    // uphill.
    if (!isPit && sides.empty()) {
      if (TraceUpFlows(place, paths) < 0) return E_FAIL;
      continue;
    }
    if (FillArea(place, ground, area) < 0) return E_FAIL;
    std::move(sides.begin(), sides.end(), std::back_inserter(paths.Sides));
    return S_OK;
  }
}

// Cuts the basins round the place along the border of its ground, and keeps the pieces whose water comes
// there.
HRESULT PointOpe::FillArea(const PathPoint& place, Catchment& ground, Area& area) const {
  const bool isVertex = place.m_Pos.m_Kind == PointPos::OnVertex;
  // The index of a place is a vertex number on a vertex, but a triangle number on an edge. There
  // the span covers just that one triangle; on a vertex all triangles round it count, as they may
  // belong to several basins.
  const std::vector<int> basins =
      m_BasinTriangles->FindAround(isVertex ? m_Terrain->GetFacetNeighborsOfVertex(place.m_Pos.m_Index)
                                            : std::span<const int>(&place.m_Pos.m_Index, 1));
  CatchmentCut cut(*m_Terrain, *m_FlowOpe, basins, m_Run);
  std::vector<int> saddles;
  for (const auto& saddle : m_Watershed->GetSaddles())
    if (cut.HasVertex(saddle.m_Vertex)) saddles.push_back(saddle.m_Vertex);
  // The saddles are those within the basins to be cut, and the border is followed only as far as
  // these reach. All lines must be added before Cut.
  for (const Path_t& line : ground.FindBorder(saddles, [&](int v) { return cut.HasVertex(v); }))
    cut.Add(line);
  if (cut.Cut() < 0) return E_FAIL;

  std::vector<int> triangles;
  for (const std::vector<int>& piece : cut.FindPieces()) {
    // The cuts follow the border of the ground, so a piece belongs to it as a whole and one trace
    // per piece is enough: three pieces of 40, 12 and 3 triangles take 3 traces, not 55. The
    // middle of the largest triangle keeps clear of the cuts, where rounding could lead the trace
    // to the wrong side.
    const int largest = FindLargestTriangle(cut.GetMesh(), piece);
    const VRKMathPoint middle = VRKFacetCentroid(cut.GetMesh().GetTrianglePositions(largest));
    // The cut mesh has triangles of its own, while the trace runs on the terrain and needs the
    // number there.
    if (ground.Takes(m_Watershed->GetParting().FollowFrom(middle, cut.GetTerrainTriangle(largest))))
      triangles.insert(triangles.end(), piece.begin(), piece.end());
  }
  if (triangles.empty()) return m_Run.Fail(6, "FillArea", " : can not find triangle seeds");
  // Puts the triangles in the order of the cut mesh, whatever the order of the pieces.
  std::sort(triangles.begin(), triangles.end());
  // Not earlier, since the pieces are chosen by the tilted slopes, and not after the copy, which
  // would then keep the tilted heights.
  cut.RestoreHeights(*m_OwnTerrain);
  area = VRKPolyMeshCopyOper().Run(cut.GetMesh(), triangles);
  return S_OK;
}

}  // namespace

// The operator comes back unprepared: Init has to succeed before Run can answer.
std::unique_ptr<VRKPolyWatershedContributionsOperator> VRKPolyWatershedContributionsOperator::CreateInstance(
    const VRKIPolyMesh& mesh, const VRKTolerance& tolerance) {
  return std::make_unique<PointOpe>(mesh, tolerance);
}
