/*
 * Follows steepest lines uphill from a place, to bound the ground above it. ContribFlowOpe ends
 * each climb at the first vertex it reaches, and turns triangles from before the tilting into
 * those that replaced them. SidePathTracer strings such climbs together: at each vertex it asks
 * for the ways up, picks the outermost one on the wanted side and runs the next climb, until a
 * stop point is reached.
 */
#include "flows_paths/side_paths.h"

#include <algorithm>

#include "blocks/contrib_vertex_slope.h"
#include "blocks/flat_triangle.h"
#include "blocks/plan_angle.h"

ContribFlowOpe::ContribFlowOpe(const VRKIPolyMesh& terrain, const VRKTolerance& tolerance,
                               const VRKPolyFlatAreaTilterImpl& tilter)
    : VRKPolyDropPathOnTerrainOperatorImpl(terrain, tolerance) {
  for (const Split& split : tilter.GetSplitTriangles()) m_Splits.Insert(split.m_Triangle, split);
  for (const auto& [triangle, other] : tilter.GetExtraTriangles()) m_Extra.Insert(triangle, other);
}

// A part may have been split again: then the mesh does not know it any more, but its corners.
int ContribFlowOpe::FindTriangle(const VRKMathPoint& point, int triangle) const {
  while (const int* other = m_Extra.Find(triangle)) triangle = *other;
  // Each turn goes one split deeper, until the triangle is not among the split ones.
  while (const Split* split = m_Splits.Find(triangle)) {
    triangle = 0;  // it stays so where the point has a coordinate that is not finite
    double deepest = -VRKMathInfinite;
    // The part whose smallest weight is largest wins, so one is found even when rounding puts the
    // point slightly outside all three. A smallest weight of 0.2 beats one of -0.1.
    for (int k = 0; k < 3; ++k) {
      const FlatTriangle part(
          {m_Mesh.GetVertexPosition(split->m_Vertices[(k + 1) % 3]),
           m_Mesh.GetVertexPosition(split->m_NewVertex), m_Mesh.GetVertexPosition(split->m_Vertices[k])},
          point);
      const double depth = *std::ranges::min_element(part.GetWeights());  // negative outside
      if (!(depth > deepest)) continue;
      deepest = depth;
      triangle = split->m_NewTriangles[k];
    }
  }
  return triangle;
}

std::unique_ptr<VRKPolyVertexSlopeOperator> ContribFlowOpe::CreateVertexSlopeOpe() const {
  return std::make_unique<VRKPolyContribVertexSlopeOperator>(m_Mesh, m_Slopes, *m_RidgeValleyOpe,
                                                             *m_SlopeOpe);
}

// At the vertex where a climb starts the path is still empty, so the climb can leave it.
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
  // Should GetIndex set nothing, the kind is not Regular and IsStopPoint ends the chain there.
  int kind = VRKPolyCriticalMorseIndexOperator::Undetermined;
  m_IndexOpe->GetIndex(vertex, kind);
  return kind;
}

bool SidePathTracer::IsStopPoint(const PathPoint& point) const {
  // A point on an edge ends the chain only at the border, where the edge has no twin.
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
  // If the vertex drains to the place, the left line takes the leftmost way and the right line the
  // rightmost; if not, each takes the opposite one.
  return m_Ground.TakesFrom(vertex) == (side == Left) ? *leftmost : *rightmost;
}

// The first path must not be empty, since its last element is read at once. After a failure the
// chain keeps what was climbed so far.
HRESULT SidePathTracer::ComputeSideChain(Side side, Path_t first, std::vector<Path_t>& chain) const {
  chain = {std::move(first)};
  while (!IsStopPoint(chain.back().back().m_End)) {
    // This refers into the chain, so it must not be read once the chain has grown below.
    const PathElem& last = chain.back().back();
    if (last.m_End.m_Pos.m_Kind != PointPos::OnVertex) return E_FAIL;
    const int vertex = last.m_End.m_Pos.m_Index;
    const std::vector<Slope> ways = m_Drop.GetWaysUp(vertex);
    if (ways.empty()) return E_FAIL;
    const Slope way = ChooseWayUp(side, vertex, last.m_Start.m_Point, ways);
    Path_t next;
    // An empty climb would leave the chain at the same vertex forever, so it counts as a failure.
    if (m_Drop.Run(vertex, way, VRKPolyDropPathOnTerrainOperator::kAscending, next) < 0 || next.empty())
      return E_FAIL;
    if (ways.size() > 1)
      chain.push_back(std::move(next));
    else
      chain.back().insert(chain.back().end(), next.begin(), next.end());
  }
  return S_OK;
}
