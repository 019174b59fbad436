// The single steps of a drop path: from a vertex, from a point on an edge, from inside a triangle.
#include <algorithm>

#include "blocks/drop_path.h"
#include "mesh/facet_geometry.h"
#include "system/error.h"

using DropPath = VRKPolyDropPathOnTerrainOperatorImpl;

// Along the forced edge or the slope that the walk has chosen; each serves once.
HRESULT DropPath::HandleOnVertex(Walk& walk) const {
  const int vertex = walk.current.m_Pos.m_Index;
  if (walk.forcedEdge) {
    const auto [a, b] = *walk.forcedEdge;
    walk.forcedEdge.reset();
    FollowEdge(a, b, a == vertex ? b : a, walk);
    return S_OK;
  }
  const StepElem step = walk.firstSlope->m_Elem;
  walk.firstSlope.reset();
  if (step.m_Type == StepElem::Edge) {
    FollowEdge(step.m_Index, step.m_Other, step.m_Index == vertex ? step.m_Other : step.m_Index, walk);
    return S_OK;
  }
  const PathPoint exit = MakePointOnEdge(m_Mesh, step.m_Index, (step.m_Corner + 1) % 3, step.m_Param);
  walk.exit = exit.m_Pos;
  walk.current = {exit.m_Point, GetTwinPosition(m_Mesh, exit.m_Pos)};
  walk.crossedTriangle = step.m_Index;
  walk.previousElem = step;
  return S_OK;
}

void DropPath::FollowEdge(int a, int b, int target, Walk& walk) const {
  walk.current = AtVertex(target);
  walk.previousElem = {StepElem::Edge, a, b};
}

void DropPath::FollowEdgeToItsEnd(const PointPos& position, Walk& walk) const {
  const std::array<int, 3> corners = m_Mesh.GetTriangle(position.m_Index);
  const int a = corners[position.m_CornerI], b = corners[position.m_CornerJ];
  FollowEdge(a, b, IsLower(a, b) == (walk.flag == kDescending) ? a : b, walk);
}

bool DropPath::IsFollowed(const std::pair<int, int>& edge, int flag) const {
  return flag == kDescending ? m_RidgeValleyOpe->IsValleyEdge(edge) : m_RidgeValleyOpe->IsRidgeEdge(edge);
}

// Water runs along a valley edge; else it crosses the triangle that the position names. When that one's slope
// leads back over the edge where a walk starts, the triangle across is the right one; later on the walk has
// come from there. When no triangle takes the water, it follows the edge.
HRESULT DropPath::HandleOnEdge(Walk& walk) const {
  if (!m_RidgeValleyOpe) {
    m_Run.ReportError(kNoSubOperator);
    return E_FAIL;
  }
  const PointPos position = walk.current.m_Pos;
  if (!IsFollowed(GetEdgeOfPosition(walk.current), walk.flag)) {
    if (CrossTriangle(position.m_Index, position.m_CornerI, walk)) return S_OK;
    const PointPos twin = walk.previousElem ? PointPos{} : GetTwinPosition(m_Mesh, position);
    if (twin && CrossTriangle(twin.m_Index, twin.m_CornerI, walk)) {
      walk.last.m_Pos = twin;
      return S_OK;
    }
  }
  FollowEdgeToItsEnd(position, walk);
  return S_OK;
}

// Rounding may hide the exit from a sliver: water then goes on at its lowest corner.
HRESULT DropPath::HandleOnTriangle(Walk& walk) const {
  const int triangle = walk.current.m_Pos.m_Index;
  if (CrossTriangle(triangle, -1, walk)) return S_OK;
  const std::array<int, 3> corners = m_Mesh.GetTriangle(triangle);
  const auto isFarther = [&](int a, int b) {
    return walk.flag == kDescending ? IsLower(a, b) : IsLower(b, a);
  };
  walk.current = AtVertex(*std::ranges::min_element(corners, isFarther));
  walk.crossedTriangle = triangle;
  walk.previousElem = {StepElem::Triangle, triangle};
  return S_OK;
}

// Moves the walk to where it leaves a triangle; false when it cannot. The side that starts at the skipped
// corner is not tried.
bool DropPath::CrossTriangle(int triangle, int skippedCorner, Walk& walk) const {
  const PathPoint exit = FindExit(triangle, skippedCorner, walk);
  if (!exit.m_Pos) return false;
  walk.current = exit;
  if (exit.m_Pos.m_Kind == PointPos::OnEdge) {
    walk.exit = exit.m_Pos;
    walk.current.m_Pos = GetTwinPosition(m_Mesh, exit.m_Pos);
  }
  walk.crossedTriangle = triangle;
  walk.previousElem = {StepElem::Triangle, triangle};
  return true;
}

// Along the steepest line through the walk's point.
PathPoint DropPath::FindExit(int triangle, int skippedCorner, const Walk& walk) const {
  VRKMathVector slope;
  if (m_SlopeOpe->GetSlopeAtTriangle(triangle, slope) < 0) {
    m_Run.ReportError(kVertexSlope);
    throw VRKInternalError("error in m_SlopeOpe.GetSlopeAtTriangle", "VRKPolyDropPathOnTerrainOperatorImpl");
  }
  const std::array<VRKMathPoint, 3> p = m_Mesh.GetTrianglePositions(triangle);
  if (m_SlopeTestStatus && slope == VRKMathVector{} && HasRoomOnPlan(p, m_Tolerance)) {
    m_Run.ReportError(kVertexSlope);
    throw VRKInternalError("Null triangle slope", "VRKPolyDropPathOnTerrainOperatorImpl");
  }
  if (slope == VRKMathVector{}) return FindExitOfFlatTriangle(triangle, skippedCorner, walk);

  const VRKMathPoint start = walk.current.m_Point;
  const VRKMathVector normal = VRKFacetDoubledArea(p).Normalized();
  std::array<double, 3>
      side;  // of the line, signed: one value per corner, so that a line through a corner finds its sides
  for (int k = 0; k < 3; ++k) side[k] = Dot(Cross(p[k] - start, slope), normal);
  const auto isBeyond = [&](const VRKMathPoint& q) {
    return walk.flag == kDescending ? VRKPolyRingOperator::LocalCmpPoint(q, start)
                                    : VRKPolyRingOperator::LocalCmpPoint(start, q);
  };

  for (int i = 0; i < 3; ++i) {
    const int j = (i + 1) % 3;
    const bool isCrossed =
        !(side[i] > 0 && side[j] > 0) && !(side[i] < 0 && side[j] < 0) && (side[i] != 0 || side[j] != 0);
    if (i == skippedCorner || !isCrossed) continue;
    const double weight = std::abs(side[j]) / (std::abs(side[i]) + std::abs(side[j]));  // of corner i
    PathPoint exit = MakeExit(m_Mesh, triangle, i, weight);
    if (exit.m_Pos.m_Kind == PointPos::OnVertex) {
      if (isBeyond(exit.m_Point)) {
        m_SingularVertices.Set(exit.m_Pos.m_Index);
        return exit;
      }
      exit = MakePointOnEdge(m_Mesh, triangle, i, weight);
    }
    if (isBeyond(exit.m_Point)) return exit;
  }
  return {};
}

// A horizontal triangle, or one without area, is crossed in the direction of the last step seen from above.
// The exit is the point of the border farthest that way; it must not lie behind.
PathPoint DropPath::FindExitOfFlatTriangle(int triangle, int skippedCorner, const Walk& walk) const {
  const VRKMathPoint start = walk.current.m_Point;
  const VRKMathVector direction{walk.previousDirection.x, walk.previousDirection.y, 0};
  const std::array<VRKMathPoint, 3> p = m_Mesh.GetTrianglePositions(triangle);
  const auto ahead = [&](const VRKMathPoint& q) { return Dot(q - start, direction); };

  PathPoint farthest;
  for (int i = 0; i < 3; ++i) {
    const int j = (i + 1) % 3;
    if (i == skippedCorner) continue;
    const VRKMathVector across = Cross(direction, p[i] - p[j]), toStart = Cross(direction, start - p[j]);
    if (across.Norm() < m_Resolution * m_Resolution) continue;
    const double weight = Dot(across, toStart) / across.SquareNorm();  // of corner i
    if (!(weight >= 0 && weight <= 1)) continue;
    const PathPoint exit = MakeExit(m_Mesh, triangle, i, weight);
    if (!farthest.m_Pos || ahead(exit.m_Point) > ahead(farthest.m_Point)) farthest = exit;
  }
  if (farthest.m_Pos && ahead(farthest.m_Point) >= -m_Resolution * direction.Norm()) return farthest;
  if (walk.current.m_Pos.m_Kind != PointPos::InTriangle) return {};
  int best = 0;
  for (int k = 1; k < 3; ++k)
    if (ahead(p[k]) > ahead(p[best])) best = k;
  return AtVertex(m_Mesh.GetTriangle(triangle)[best]);
}

bool DropPath::IsFlat(int triangle) const {
  VRKMathVector slope;
  return m_SlopeOpe->GetSlopeAtTriangle(triangle, slope) < 0 || slope == VRKMathVector{};
}

int DropPath::GetRunoff(int triangle, int side) const {
  VRKMathVector slope;
  m_SlopeOpe->GetSlopeAtTriangle(triangle, slope);
  return ::GetRunoff(m_Mesh, triangle, side, slope);
}

PathPoint DropPath::GetExit(const PathPoint& entry, const VRKMathVector& lastStep) const {
  Walk walk{kDescending, entry};
  walk.previousDirection = lastStep;
  return FindExit(entry.m_Pos.m_Index, entry.m_Pos.m_CornerI, walk);
}

PathPoint DropPath::GetExitFromCorner(int triangle, int corner) const {
  VRKMathVector slope;
  m_SlopeOpe->GetSlopeAtTriangle(triangle, slope);
  const std::optional<double> param = CrossOppositeSide(m_Mesh, triangle, corner, slope);
  if (!param) return {};
  return MakeExit(m_Mesh, triangle, (corner + 1) % 3, std::clamp(*param, 0.0, 1.0));
}
