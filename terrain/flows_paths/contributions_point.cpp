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
#include "watershed/segmentation.h"

namespace {

// As at edges with more than two triangles, which the segmentation does not flood across.
constexpr const char* kNoBasin = " : the place lies in no basin";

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
    return m_FlowOpe ? m_FlowOpe->GetVertexPositionOnBoundary(point, triangle) : PathPoint{};
  }
  void EnableSnappingOnTriangleBoundary() override { m_IsSnapping = true; }

 private:
  using Area = VRKIPolyMesh;
  // Ground above a place that is bounded by one pair of side paths.
  struct Part_t {
    SidePaths_t m_Sides;
    Slope m_Rightmost, m_Leftmost;  // at a vertex
  };

  HRESULT TiltTerrain(VRKIPolyOperatorObserver& watch);
  HRESULT MakeFlowOpe(VRKIPolyOperatorObserver& watch);
  int FindTriangle(const VRKMathPoint& point, int triangle) const;
  HRESULT TraceUpFlows(PathPoint& place, ContributionPaths_t& paths) const;
  HRESULT RunForPosition(const PathPoint& place, Area& area, ContributionPaths_t& paths) const;
  HRESULT RunForValley(const PathPoint& place, Area& area, ContributionPaths_t& paths) const;
  HRESULT RunForVertex(const PathPoint& place, Area& area, ContributionPaths_t& paths) const;
  HRESULT FindParts(const PathPoint& place, std::vector<Part_t>& parts) const;
  HRESULT CutAlongLines(CatchmentCut& cut) const;
  HRESULT FillArea(CatchmentCut& cut, std::vector<int> seeds, Area& area) const;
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
  std::unique_ptr<ContribFlowOpe> m_FlowOpe;
};

using PointOpe = VRKPolyWatershedContributionsOperator_Point;

HRESULT PointOpe::Init() {
  if (m_FlowOpe) return S_OK;
  m_Run.Begin("Init");
  InterruptionWatch watch(m_Run);
  if (TiltTerrain(watch) < 0) return m_Run.Fail(33, "Init", " : error in VRKPolyFlatAreaTilter::Run");
  if (m_Run.IsInterrupted()) return S_OK;

  m_Watershed = std::make_unique<VRKPolyWatershedSegmentationOperatorImpl>(*m_Terrain, m_Tolerance);
  m_Watershed->SetObserver(&watch);
  const HRESULT status = m_Watershed->Run(m_Basins);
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
  m_OwnTerrain = VRKPolyMeshCopier::Copy(*m_Terrain);
  m_Tilter->RestoreHeights(*m_OwnTerrain);
  return status;
}

// The segmentation has left the terrain as it was, so that its operators serve here too.
HRESULT PointOpe::MakeFlowOpe(VRKIPolyOperatorObserver& watch) {
  auto drop = std::make_unique<ContribFlowOpe>(*m_Terrain, m_Tolerance);
  drop->SetObserver(&watch);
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
  if (!m_Run.IsInterrupted()) m_FlowOpe = std::move(drop);
  return S_OK;
}

// The tilter may have split it.
int PointOpe::FindTriangle(const VRKMathPoint& point, int triangle) const {
  for (const auto& split : m_Tilter->GetSplitTriangles())
    if (split.m_Triangle == triangle)
      for (const int part : split.m_NewTriangles)
        if (m_FlowOpe->GetPointPositionInTriangle(point, part)) return FindTriangle(point, part);
  return triangle;
}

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

  const int triangle = FindTriangle(point, startTriangle);
  if (!m_Terrain->IsValidTriangle(triangle)) return m_Run.Fail(kMeshQuery, "Run", " : unknown triangle");
  PathPoint place = m_FlowOpe->PlaceInTriangle(point, triangle);
  if (!place.m_Pos) return m_Run.Fail(kNoKind, "Run", " : the point lies outside its triangle");
  if (m_IsSnapping && place.m_Pos.m_Kind != PointPos::OnEdge)
    place = m_FlowOpe->GetVertexPositionOnBoundary(point, triangle);
  if (place.m_Pos.m_Kind == PointPos::InTriangle && TraceUpFlows(place, paths) < 0) return E_FAIL;
  const VRKPolyPtr<VRKIPolyMesh> found = VRKIPolyMesh::New();
  if (RunForPosition(place, *found, paths) < 0) return E_FAIL;
  area = found;
  return S_OK;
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
  const bool hasSource = !path.empty() && top.m_Pos.m_Kind == PointPos::OnVertex &&
                         SidePathTracer(*m_Terrain, *m_FlowOpe, place).DrainsToPlace(top.m_Pos.m_Index);
  if (!path.empty()) paths.Flows.push_back(std::move(path));
  if (!hasSource) return m_Run.Fail(6, "TraceUpFlows", " : no ground drains to the start point");
  place = top;
  return S_OK;
}

HRESULT PointOpe::RunForPosition(const PathPoint& place, Area& area, ContributionPaths_t& paths) const {
  if (place.m_Pos.m_Kind == PointPos::OnVertex) return RunForVertex(place, area, paths);
  if (place.m_Pos.m_Kind != PointPos::OnEdge) return E_FAIL;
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
  const bool isBUpper = VRKPolyRingOperator::LocalCmpPoint(atA, atB);
  const int upper = isBUpper ? b : a;
  const VRKMathVector uphill = isBUpper ? atB - atA : atA - atB;

  // Triangles of one side run along the valley in the same direction, also those without area.
  const auto findSide = [&](const PointPos& position) {
    const int third = VRKFacetThirdVertex(m_Terrain->GetTriangle(position.m_Index), a, b);
    const bool isLeft = Cross(uphill, m_Terrain->GetVertexPosition(third) - atA).z > 0;
    return isLeft ? SidePathTracer::Left : SidePathTracer::Right;
  };

  const SidePathTracer tracer(*m_Terrain, *m_FlowOpe, place);
  SidePaths_t sides;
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

  const std::vector<int> ground = m_BasinTriangles->FindAround({&place.m_Pos.m_Index, 1});
  if (ground.empty()) return m_Run.Fail(6, "RunForValley", kNoBasin);
  CatchmentCut cut(*m_Terrain, *m_FlowOpe, ground, m_Run);
  for (const std::vector<Path_t>& chain : sides)
    for (const Path_t& path : chain) cut.Add(path);
  if (CutAlongLines(cut) < 0) return E_FAIL;
  // Beside the valley, just above the place, but not behind a side path that climbs along the valley itself.
  const int here = cut.GetVertex(place), next = cut.GetNextVertex(place, upper);
  VRKRawCollint around;
  cut.GetMesh().GetEdgeTriangles(here, next, around);
  std::vector<int> seeds;
  for (const int t : around) {
    const std::array<int, 3> corners = cut.GetMesh().GetTriangle(t);
    const bool runsUp = corners[(VRKFacetCorner(corners, here) + 1) % 3] == next;
    const bool isOwn = runsUp == (place.m_Pos.m_VertexJ == upper);
    const auto side = findSide(isOwn ? place.m_Pos : GetTwinPosition(*m_Terrain, place.m_Pos));
    if (sides[side].front().front().m_Type != PathElem::AlongEdge) seeds.push_back(t);
  }
  if (FillArea(cut, std::move(seeds), area) < 0) return E_FAIL;
  paths.Sides.push_back(std::move(sides));
  return S_OK;
}

// Between the outermost ways up into each run of higher neighbours; a run with a single way has no water. All
// ground round a pit is above it.
HRESULT PointOpe::FindParts(const PathPoint& place, std::vector<Part_t>& parts) const {
  const int vertex = place.m_Pos.m_Index;
  Slope outflow;
  if (m_FlowOpe->GetFirstSlope(vertex, VRKPolyDropPathOnTerrainOperator::kDescending, outflow) < 0)
    return S_OK;
  const AngleFrom angleOf(outflow.m_Direction);
  const SidePathTracer tracer(*m_Terrain, *m_FlowOpe, place);
  VRKPolyRingOperatorImpl rings(*m_Terrain);
  for (const auto& higher : rings.GetWedges(vertex, rings.GetDecomposedOneRing(vertex), 0).parts) {
    std::vector<Slope> ways;
    m_FlowOpe->GetVertexSlopeOpe()->GetSlopesAtVertex(
        vertex, GetWayUp(higher, VRKPolyCriticalMorseIndexOperator::Regular), 0, ways);
    if (ways.size() < 2) {
      m_Run.Print("InitSlopeForVertex", " : not enough slop on ring part");
      continue;
    }
    std::sort(ways.begin(), ways.end(), [&](const Slope& a, const Slope& b) {
      return angleOf(a.m_Direction) < angleOf(b.m_Direction);
    });
    Part_t part{{}, ways.front(), ways.back()};
    for (const auto side : {SidePathTracer::Left, SidePathTracer::Right}) {
      Path_t path;
      const Slope& way = side == SidePathTracer::Left ? part.m_Leftmost : part.m_Rightmost;
      if (m_FlowOpe->Run(vertex, way, VRKPolyDropPathOnTerrainOperator::kAscending, path) < 0 ||
          path.empty() || tracer.ComputeSideChain(side, std::move(path), part.m_Sides[side]) < 0)
        return m_Run.Fail(kRun, "RunForVertex", " : error in Compute left path ");
    }
    PrintCounts("RunForVertex", part.m_Sides);
    parts.push_back(std::move(part));
  }
  return S_OK;
}

HRESULT PointOpe::RunForVertex(const PathPoint& place, Area& area, ContributionPaths_t& paths) const {
  std::vector<Part_t> parts;
  if (FindParts(place, parts) < 0) return E_FAIL;
  const int vertex = place.m_Pos.m_Index;
  const int kind = m_FlowOpe->GetKind(vertex);
  const bool isPit = kind == VRKPolyCriticalMorseIndexOperator::Minimum ||
                     kind == VRKPolyCriticalMorseIndexOperator::BoundaryMinimum;
  if (isPit) parts.clear();
  if (parts.empty() && !isPit) {
    PathPoint source = place;
    return TraceUpFlows(source, paths) < 0 ? E_FAIL : RunForVertex(source, area, paths);
  }
  const std::vector<int> ground = m_BasinTriangles->FindAround(m_Terrain->GetFacetNeighborsOfVertex(vertex));
  if (ground.empty()) return m_Run.Fail(6, "RunForVertex", kNoBasin);
  CatchmentCut cut(*m_Terrain, *m_FlowOpe, ground, m_Run);
  for (const Part_t& part : parts)
    for (const std::vector<Path_t>& chain : part.m_Sides)
      for (const Path_t& path : chain) cut.Add(path);
  if (CutAlongLines(cut) < 0) return E_FAIL;
  const auto isInside = [&](const VRKMathVector& direction) {
    return std::any_of(parts.begin(), parts.end(), [&](const Part_t& part) {
      constexpr double kMargin = 1e-6;  // triangles without area on the side paths may lie behind them
      const AngleFrom angleOf(part.m_Rightmost.m_Direction);
      const double angle = angleOf(direction);
      return angle > kMargin && angle < angleOf(part.m_Leftmost.m_Direction) - kMargin;
    });
  };
  std::vector<int> seeds;
  for (const int t : cut.GetMesh().GetFacetNeighborsOfVertex(cut.GetVertex(place)))
    if (isPit || isInside(VRKFacetCentroid(cut.GetMesh().GetTrianglePositions(t)) - place.m_Point))
      seeds.push_back(t);
  if (FillArea(cut, std::move(seeds), area) < 0) return E_FAIL;
  for (Part_t& part : parts) paths.Sides.push_back(std::move(part.m_Sides));
  return S_OK;
}

HRESULT PointOpe::CutAlongLines(CatchmentCut& cut) const {
  for (const auto& line : m_Watershed->GetWatershedLines()) cut.Add(line.m_Path);
  return cut.Cut();
}

HRESULT PointOpe::FillArea(CatchmentCut& cut, std::vector<int> seeds, Area& area) const {
  if (seeds.empty()) return m_Run.Fail(6, "FillArea", " : can not find triangle seeds");
  const std::vector<int> triangles = cut.Flood(std::move(seeds));
  if (triangles.empty()) return E_FAIL;
  cut.RestoreHeights(*m_OwnTerrain);
  VRKMapOfIntToInt vertices;
  for (const int t : triangles) {
    std::array<int, 3> corners = cut.GetMesh().GetTriangle(t);
    for (int& corner : corners) {
      if (!vertices.Find(corner))
        vertices.Insert(corner, area.AddVertex(cut.GetMesh().GetVertexPosition(corner)));
      corner = vertices.Locate(corner);
    }
    area.AddTriangle(corners[0], corners[1], corners[2]);
  }
  return S_OK;
}

}  // namespace

std::unique_ptr<VRKPolyWatershedContributionsOperator> VRKPolyWatershedContributionsOperator::CreateInstance(
    const VRKIPolyMesh& mesh, const VRKTolerance& tolerance) {
  return std::make_unique<PointOpe>(mesh, tolerance);
}
