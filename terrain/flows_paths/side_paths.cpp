#include "flows_paths/side_paths.h"

#include <algorithm>

#include "blocks/contrib_vertex_slope.h"
#include "blocks/plan_angle.h"

ContribFlowOpe::ContribFlowOpe(const VRKIPolyMesh& terrain, const VRKTolerance& tolerance,
                               const VRKPolyFlatAreaTilterImpl& tilter)
    : VRKPolyDropPathOnTerrainOperatorImpl(terrain, tolerance) {
  for (const auto& split : tilter.GetSplitTriangles()) m_Parts.Insert(split.m_Triangle, split.m_NewTriangles);
  for (const auto& [triangle, first] : tilter.GetRepeatedTriangles()) {
    const std::array<int, 3>* parts = m_Parts.Find(first);
    m_Parts.Insert(triangle, parts ? std::array(*parts) : std::array{first, first, first});
  }
}

int ContribFlowOpe::FindTriangle(const VRKMathPoint& point, int triangle) const {
  while (const std::array<int, 3>* parts = m_Parts.Find(triangle)) {  // a part may be split again
    const auto part = std::find_if(parts->begin(), parts->end(),
                                   [&](int t) { return !!GetPointPositionInTriangle(point, t); });
    if (part == parts->end()) break;
    triangle = *part;
  }
  return triangle;
}

std::unique_ptr<VRKPolyVertexSlopeOperator> ContribFlowOpe::CreateVertexSlopeOpe() const {
  return std::make_unique<VRKPolyContribVertexSlopeOperator>(m_Mesh, m_Slopes, *m_RidgeValleyOpe, *m_SlopeOpe,
                                                             m_Tolerance);
}

bool ContribFlowOpe::StopAtVertex(int vertex, const Walk& walk) const {
  return (walk.flag == kAscending && !walk.path.empty()) ||
         VRKPolyDropPathOnTerrainOperatorImpl::StopAtVertex(vertex, walk);
}

std::vector<Slope> ContribFlowOpe::GetWaysUp(int vertex) const {
  std::vector<Slope> ways;
  m_VertexSlopeOpe->GetAllSlopesAtVertex(vertex, kAscending, ways);
  return ways;
}

int ContribFlowOpe::GetKind(int vertex) const {
  int kind = VRKPolyCriticalMorseIndexOperator::Undetermined;
  m_IndexOpe->GetIndex(vertex, kind);
  return kind;
}

bool SidePathTracer::IsStopPoint(const PathPoint& point) const {
  if (point.m_Pos.m_Kind == PointPos::OnEdge) return !GetTwinPosition(m_Mesh, point.m_Pos);
  if (point.m_Pos.m_Kind != PointPos::OnVertex) return false;
  const int vertex = point.m_Pos.m_Index;
  return m_Mesh.IsBoundaryVertex(vertex) ||
         m_Drop.GetKind(vertex) != VRKPolyCriticalMorseIndexOperator::Regular;
}

// All water that comes down to a vertex leaves it together: the line passes it on the outside when it runs to
// the place, else on the inside.
Slope SidePathTracer::ChooseWayUp(Side side, int vertex, const VRKMathPoint& from,
                                  const std::vector<Slope>& ways) const {
  if (ways.size() == 1) return ways[0];
  const AngleFrom angleOf(from - m_Mesh.GetVertexPosition(vertex));  // the leftmost way has the largest
  const auto [rightmost, leftmost] = std::minmax_element(
      ways.begin(), ways.end(),
      [&](const Slope& a, const Slope& b) { return angleOf(a.m_Direction) < angleOf(b.m_Direction); });
  return m_Ground.TakesFrom(vertex) == (side == Left) ? *leftmost : *rightmost;
}

HRESULT SidePathTracer::ComputeSideChain(Side side, Path_t first, std::vector<Path_t>& chain) const {
  chain = {std::move(first)};
  while (!IsStopPoint(chain.back().back().m_End)) {
    const PathElem& last = chain.back().back();
    if (last.m_End.m_Pos.m_Kind != PointPos::OnVertex) return E_FAIL;
    const int vertex = last.m_End.m_Pos.m_Index;
    const std::vector<Slope> ways = m_Drop.GetWaysUp(vertex);
    if (ways.empty()) return E_FAIL;
    const Slope way = ChooseWayUp(side, vertex, last.m_Start.m_Point, ways);
    Path_t next;
    if (m_Drop.Run(vertex, way, VRKPolyDropPathOnTerrainOperator::kAscending, next) < 0 || next.empty())
      return E_FAIL;
    if (ways.size() > 1)
      chain.push_back(std::move(next));
    else
      chain.back().insert(chain.back().end(), next.begin(), next.end());
  }
  return S_OK;
}
