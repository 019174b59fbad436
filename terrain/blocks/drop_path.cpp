#include "blocks/drop_path.h"

#include <algorithm>

#include "mesh_tools/checks.h"
#include "system/error.h"

std::unique_ptr<VRKPolyDropPathOnTerrainOperator> VRKPolyDropPathOnTerrainOperator::CreateInstance(
    const VRKIPolyMesh& mesh, const VRKTolerance& tolerance) {
  return std::make_unique<VRKPolyDropPathOnTerrainOperatorImpl>(mesh, tolerance);
}

using DropPath = VRKPolyDropPathOnTerrainOperatorImpl;

DropPath::VRKPolyDropPathOnTerrainOperatorImpl(const VRKIPolyMesh& mesh, const VRKTolerance& tolerance)
    : VRKPolyDropPathOnTerrainOperatorPriv(mesh),
      m_Tolerance(tolerance),
      m_Resolution(tolerance.GetResolution()),
      m_Run("VRKPolyDropPathOnTerrainOperatorImpl"),
      m_Slopes(mesh, tolerance) {}

void DropPath::SetSlopeOpe(VRKPolySteepestSlopeOperator* slopes) {
  if (slopes) m_SlopeOpe = slopes;
}
void DropPath::SetIndexOpe(VRKPolyCriticalMorseIndexOperator* kinds) {
  if (kinds) m_IndexOpe = kinds;
}
void DropPath::SetRidgeValleyOpe(VRKPolyRidgeValleyOperator* edges) {
  if (edges) m_RidgeValleyOpe = edges;
}

// Its own operators have no other observer, also when it changes between two runs.
void DropPath::SetObserver(VRKIPolyOperatorObserver* observer) {
  m_Run.SetObserver(observer);
  if (m_OwnSlopeOpe) m_OwnSlopeOpe->SetObserver(observer);
  if (m_OwnIndexOpe) m_OwnIndexOpe->SetObserver(observer);
  if (m_OwnRidgeValleyOpe) m_OwnRidgeValleyOpe->SetObserver(observer);
  if (m_VertexSlopeOpe) m_VertexSlopeOpe->SetObserver(observer);
}

HRESULT DropPath::Init() {
  m_Run.Announce();
  try {
    return InitInternal();
  } catch (const VRKError& error) {
    return m_Run.Fail(kInit, "Init", std::string(" : error in InitInternal ! ") + error.what());
  }
}

HRESULT DropPath::InitInternal() {
  const VRKPolyWatershedTimer timer("VRKPolyDropPathOnTerrainOperatorImpl::Init");
  if (m_Run.IsSkipped("InitInternal")) return S_OK;
  if (VRKPolyMeshConsistentOrientationChecker::Check(m_Mesh) != 0)
    return m_Run.Fail(kBadMesh, "InitInternal",
                      " : neighbouring triangles run along their edge in the same direction");

  if (const HRESULT status = RunSubOperators(); status < 0) return status;
  if (!m_IndexOpe->IsComputed() || !m_SlopeOpe->IsComputed() || !m_RidgeValleyOpe->IsComputed()) return S_OK;
  m_SingularVertices.Reset(m_Mesh.GetMaxVertexIndex() + 1);
  m_Slopes.Compute(*m_SlopeOpe, m_Run, m_SlopeTestStatus, m_SingularVertices);

  m_VertexSlopeOpe = CreateVertexSlopeOpe();
  m_VertexSlopeOpe->SetObserver(m_Run.GetObserver());
  if (m_VertexSlopeOpe->Run() < 0) {
    m_Run.ReportError(kVertexSlope);
    return E_FAIL;
  }
  if (!m_VertexSlopeOpe->IsComputed()) return S_OK;  // interrupted
  m_Run.Begin("Init");
  if (m_Run.IsInterrupted()) return S_OK;
  timer.Stop();
  return m_Run.Finish();
}

// Those that are lent skip what they have done; the others are made here.
HRESULT DropPath::RunSubOperators() {
  if (!m_SlopeOpe) {
    m_OwnSlopeOpe = std::make_unique<VRKPolySteepestSlopeOperatorImpl>(m_Mesh, m_Tolerance);
    m_OwnSlopeOpe->SetObserver(m_Run.GetObserver());
    m_SlopeOpe = m_OwnSlopeOpe.get();
  }
  if (!m_RidgeValleyOpe) {
    m_OwnRidgeValleyOpe = std::make_unique<VRKPolyRidgeValleyOperatorImpl2>(m_Mesh, m_Tolerance);
    m_OwnRidgeValleyOpe->SetObserver(m_Run.GetObserver());
    m_OwnRidgeValleyOpe->SetSlopeOpe(m_SlopeOpe);
    m_RidgeValleyOpe = m_OwnRidgeValleyOpe.get();
  }
  if (!m_IndexOpe) {
    m_OwnIndexOpe = std::make_unique<VRKPolyCriticalMorseIndexOperatorImpl>(m_Mesh);
    m_OwnIndexOpe->SetObserver(m_Run.GetObserver());
    m_IndexOpe = m_OwnIndexOpe.get();
  }
  const auto run = [&](auto& ope, int code) {
    const HRESULT status = ope.Run();
    if (status < 0) m_Run.ReportError(code);
    return status;
  };
  HRESULT status = run(*m_IndexOpe, kIndexRun);
  if (status >= 0 && m_IndexOpe->IsComputed()) status = run(*m_SlopeOpe, kSlopeRun);
  if (status >= 0 && m_SlopeOpe->IsComputed()) status = run(*m_RidgeValleyOpe, kRidgeValleyRun);
  return status;
}

std::unique_ptr<VRKPolyVertexSlopeOperator> DropPath::CreateVertexSlopeOpe() const {
  return std::make_unique<VRKPolyVertexSlopeOperator>(m_Slopes);
}

HRESULT DropPath::GetFirstSlope(int vertex, int flag, Slope& slope) const {
  return m_VertexSlopeOpe ? m_VertexSlopeOpe->GetFirstSlope(vertex, flag, slope) : E_POINTER;
}

// ---- Places

std::pair<int, int> DropPath::GetEdgeOfPosition(const PathPoint& point) const {
  const PointPos& position = point.m_Pos;
  if (position.m_Kind == PointPos::OnVertex) return {-1, position.m_Index};
  if (position.m_Kind != PointPos::OnEdge || !IsOnMesh(m_Mesh, position)) return {-1, -1};
  const std::array<int, 3> corners = m_Mesh.GetTriangle(position.m_Index);
  return std::minmax(corners[position.m_CornerI], corners[position.m_CornerJ]);
}

std::pair<int, int> DropPath::GetEdgeOfElem(const PathElem& elem) const {
  const std::pair<int, int> start = GetEdgeOfPosition(elem.m_Start), end = GetEdgeOfPosition(elem.m_End);
  if (start.first != -1) return end.first == -1 ? start : std::pair{-1, -1};
  return end.first == -1 ? std::pair<int, int>(std::minmax(start.second, end.second)) : end;
}

PointPos DropPath::GetEdgePosition(const PointPos& position) const {
  if (position.m_Kind != PointPos::OnEdge || !IsOnMesh(m_Mesh, position)) {
    m_Run.ReportError(kBadPosition);
    throw VRKInternalError("bad point position", "VRKPolyDropPathOnTerrainOperatorImpl");
  }
  return GetTwinPosition(m_Mesh, position);
}

namespace {

// On a triangle without area seen from above: the nearest place on its sides, none beyond the resolution.
PointPos FindPositionOnSides(const VRKIPolyMesh& mesh, int triangle, const VRKMathPoint& point,
                             double resolution) {
  const std::array<VRKMathPoint, 3> p = mesh.GetTrianglePositions(triangle);
  PointPos nearest;
  double smallest = resolution;
  for (int i = 0; i < 3; ++i) {
    const int j = (i + 1) % 3;
    const VRKMathVector side = p[i] - p[j];
    const double square = side.SquareNorm();
    const double param = square > 0 ? std::clamp(Dot(point - p[j], side) / square, 0.0, 1.0) : 0.0;
    const double distance = point.DistanceTo(Lerp(p[j], p[i], param));
    if (!(distance <= smallest)) continue;
    smallest = distance;
    nearest = param < resolution       ? PointPos::AtVertex(mesh.GetTriangle(triangle)[j])
              : param > 1 - resolution ? PointPos::AtVertex(mesh.GetTriangle(triangle)[i])
                                       : MakePointOnEdge(mesh, triangle, i, param).m_Pos;
  }
  return nearest;
}

}  // namespace

// Barycentric coordinates seen from above (of a wall, from the side), taken from the triangle's own corner to
// keep their digits.
PointPos DropPath::GetPointPositionInTriangle(const VRKMathPoint& point, int triangle) const {
  const int mode = m_PositionModeSelector ? m_PositionModeSelector(point, triangle) : 3;
  if (mode == 0) return PointPos::Inside(triangle);
  const std::array<int, 3> corners = m_Mesh.GetTriangle(triangle);
  const std::array<VRKMathPoint, 3> p = m_Mesh.GetTrianglePositions(triangle);
  const double smallestArea = m_Tolerance.GetDegeneracyEpsilon();
  const VRKMathVector n = Cross(p[1] - p[0], p[2] - p[0]);
  const auto project = [&](const VRKMathVector& v) -> VRKMathVector2D {
    if (std::abs(n.z) >= smallestArea) return {v.x, v.y};
    return std::abs(n.x) > std::abs(n.y) ? VRKMathVector2D{v.y, v.z} : VRKMathVector2D{v.z, v.x};
  };
  const std::array<VRKMathVector2D, 3> flat{VRKMathVector2D{}, project(p[1] - p[0]), project(p[2] - p[0])};
  const VRKMathVector2D q = project(point - p[0]);
  const double area = Cross(flat[1], flat[2]);
  if (std::abs(area) < smallestArea) return FindPositionOnSides(m_Mesh, triangle, point, m_Resolution);

  std::array<double, 3> weights;
  for (int k = 0; k < 3; ++k) {
    weights[k] = Cross(flat[(k + 1) % 3] - q, flat[(k + 2) % 3] - q) / area;
    if (!(weights[k] >= -m_Resolution && weights[k] <= 1 + m_Resolution)) return {};
  }
  const auto nearest = [&](double value) {  // the corner whose weight is nearest to it
    int best = 0;
    for (int k = 1; k < 3; ++k)
      if (std::abs(weights[k] - value) < std::abs(weights[best] - value)) best = k;
    return best;
  };
  for (int k = 0; k < 3; ++k)
    if (std::abs(weights[k] - 1) < m_Resolution) return PointPos::AtVertex(corners[k]);
  if (mode == 2) return PointPos::AtVertex(corners[nearest(1)]);
  int opposite = 0;  // the first corner without weight
  while (opposite < 3 && !(std::abs(weights[opposite]) < m_Resolution)) ++opposite;
  if (opposite == 3 && mode != 1) return PointPos::Inside(triangle);
  if (opposite == 3) opposite = nearest(0);
  const int i = (opposite + 1) % 3, j = (opposite + 2) % 3;
  const double param = point.DistanceTo(p[j]) / p[i].DistanceTo(p[j]);
  return MakePointOnEdge(m_Mesh, triangle, i, std::min(param, 1.0)).m_Pos;
}

int DropPath::GetElemType(const PathPoint& from, const PathPoint& to) const {
  const PointPos &a = from.m_Pos, &b = to.m_Pos;
  if (a.m_Kind == PointPos::InTriangle || b.m_Kind == PointPos::InTriangle) return PathElem::AcrossTriangle;
  if (a.m_Kind == PointPos::OnVertex && b.m_Kind == PointPos::OnVertex) return PathElem::AlongEdge;
  if (a.m_Kind == PointPos::OnEdge && b.m_Kind == PointPos::OnEdge) {
    if (a.m_Index == b.m_Index && a.m_CornerI == b.m_CornerI) {
      m_Run.ReportError(kInsideOneEdge);
      throw VRKInternalError("can not follow edge while being interior points",
                             "VRKPolyDropPathOnTerrainOperatorImpl");
    }
    return PathElem::AcrossTriangle;
  }
  const bool isEdgeFirst = a.m_Kind == PointPos::OnEdge;
  const std::pair<int, int> edge = GetEdgeOfPosition(isEdgeFirst ? from : to);
  const int vertex = isEdgeFirst ? b.m_Index : a.m_Index;
  return edge.first == vertex || edge.second == vertex ? PathElem::AlongEdge : PathElem::AcrossTriangle;
}

std::pair<int, int> DropPath::GetCommonTriangle(const PathPoint& a, const PathPoint& b) const {
  const auto trianglesAt = [&](const PointPos& position) -> std::vector<int> {
    if (position.m_Kind == PointPos::OnVertex) {
      const std::span<const int> around = m_Mesh.GetFacetNeighborsOfVertex(position.m_Index);
      return {around.begin(), around.end()};
    }
    if (position.m_Kind != PointPos::OnEdge) return {position.m_Index};
    return {position.m_Index, GetTwinPosition(m_Mesh, position).m_Index};
  };
  if (a.m_Pos.m_Kind == PointPos::OnEdge && b.m_Pos.m_Kind == PointPos::OnEdge &&
      GetEdgeOfPosition(a) == GetEdgeOfPosition(b)) {
    m_Run.ReportError(kInsideOneEdge);
    throw VRKInternalError("one point should have been on a vertex", "VRKPolyDropPathOnTerrainOperatorImpl");
  }
  const std::vector<int> atB = trianglesAt(b.m_Pos);
  for (const int t : trianglesAt(a.m_Pos))
    if (t != 0 && std::find(atB.begin(), atB.end(), t) != atB.end()) return {GetElemType(a, b), t};
  return {GetElemType(a, b), 0};
}
