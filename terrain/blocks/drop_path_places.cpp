// How a drop path names places on the mesh.
#include <algorithm>
#include <cmath>

#include "blocks/drop_path.h"
#include "blocks/flat_triangle.h"
#include "system/error.h"

using DropPath = VRKPolyDropPathOnTerrainOperatorImpl;

// An edge comes back as its two vertex numbers, the smaller first, so that both of its triangles
// give the same pair: corners 7 and 4 become {4, 7}. A vertex v gives {-1, v}, so a first value of
// -1 means "no edge"; a place inside a triangle, or an edge position that is not on the mesh,
// gives {-1, -1}.
std::pair<int, int> DropPath::GetEdgeOfPosition(const PathPoint& point) const {
  const PointPos& position = point.m_Pos;
  if (position.m_Kind == PointPos::OnVertex) return {-1, position.m_Index};
  if (position.m_Kind != PointPos::OnEdge || !IsOnMesh(m_Mesh, position)) return {-1, -1};
  const std::array<int, 3> corners = m_Mesh.GetTriangle(position.m_Index);
  return std::minmax(corners[position.m_CornerI], corners[position.m_CornerJ]);
}

// Meant for an element that runs along an edge. Two vertices 9 and 4 give {4, 9}; if one end lies
// inside an edge, that edge is the answer, and two different edges give {-1, -1}. It does not test
// whether a vertex belongs to the edge at the other end.
std::pair<int, int> DropPath::GetEdgeOfElem(const PathElem& elem) const {
  const std::pair<int, int> start = GetEdgeOfPosition(elem.m_Start), end = GetEdgeOfPosition(elem.m_End);
  if (start.first != -1) return end.first == -1 || end == start ? start : std::pair{-1, -1};
  return end.first == -1 ? std::pair<int, int>(std::minmax(start.second, end.second)) : end;
}

// Names the same place from the triangle across the edge. Any other kind of position is reported
// and then thrown as an error.
PointPos DropPath::GetEdgePosition(const PointPos& position) const {
  if (position.m_Kind != PointPos::OnEdge || !IsOnMesh(m_Mesh, position)) {
    m_Run.ReportError(kBadPosition);
    throw VRKInternalError("bad point position", "VRKPolyDropPathOnTerrainOperatorImpl");
  }
  return GetTwinPosition(m_Mesh, position);
}

namespace {

// On a triangle without area: the nearest place on its sides, none beyond the resolution.
PathPoint FindPlaceOnSides(const VRKIPolyMesh& mesh, int triangle, const VRKMathPoint& point,
                           const FlatTriangle& flat, double resolution) {
  PathPoint nearest{point, {}};
  // Starting from the resolution makes it the limit: with 0.01 and distances of 0.02, 0.004 and
  // 0.006, side 1 wins. If no side is near enough, the point is returned without a position.
  double smallest = resolution;
  for (int i = 0; i < 3; ++i) {
    // Clamping keeps the foot of the point between the two corners instead of on the side's
    // extension.
    const double weight = std::clamp(flat.GetWeightOnSide(i), 0.0, 1.0);
    const double distance = flat.GetDistanceFromSide(i, weight);
    if (!(distance <= smallest)) continue;
    smallest = distance;
    nearest = MakeExit(mesh, triangle, i, weight);
  }
  return nearest;
}

}  // namespace

// Where the position of a path point lies, whatever point the caller has put beside it.
PathPoint DropPath::MoveOntoMesh(const PathPoint& start) const {
  const PointPos& position = start.m_Pos;
  switch (position.m_Kind) {
    case PointPos::OnVertex:
      return AtVertex(position.m_Index);
    case PointPos::OnEdge:
      return MakePointOnEdge(m_Mesh, position.m_Index, position.m_CornerI, position.m_Param);
    case PointPos::InTriangle:
      // Only the place seen from above is taken from the caller; the height comes from the
      // triangle.
      return {FlatTriangle(m_Mesh.GetTrianglePositions(position.m_Index), start.m_Point).GetPoint(),
              position};
    default:
      return start;
  }
}

PathPoint DropPath::PlaceInTriangle(const VRKMathPoint& point, int triangle) const {
  const int mode = m_PositionModeSelector ? m_PositionModeSelector(point, triangle) : 3;
  const std::array<int, 3> corners = m_Mesh.GetTriangle(triangle);
  const FlatTriangle flat(m_Mesh.GetTrianglePositions(triangle), point);
  const PathPoint inside{flat.GetPoint(), PointPos::Inside(triangle)};
  // Returns before the tests below, so mode 0 gives a position inside the triangle even for a
  // point beside it.
  if (mode == 0) return inside;
  // Without area the corner weights cannot place the point, so modes 1 to 3 all use the distances
  // from the sides.
  if (flat.IsLine()) return FindPlaceOnSides(m_Mesh, triangle, point, flat, m_Resolution);

  const std::array<double, 3>& weights = flat.GetWeights();
  // A point clearly outside has a weight below 0 or above 1, such as -0.2, and gets no position in
  // modes 1 to 3. The small slack keeps points that rounding has pushed just over a side.
  if (!std::all_of(weights.begin(), weights.end(),
                   [&](double w) { return w >= -kWeightResolution && w <= 1 + kWeightResolution; }))
    return {point, {}};
  const auto findNearest = [&](double value) {  // the corner whose weight is nearest to it
    const auto isNearer = [&](double v, double w) { return std::abs(v - value) < std::abs(w - value); };
    return static_cast<int>(std::min_element(weights.begin(), weights.end(), isNearer) - weights.begin());
  };
  // With weights 0.7, 0.3 and 0 the heaviest corner is 0 and the lightest is 2.
  const int heaviest = findNearest(1), lightest = findNearest(0);
  if (mode == 2 || std::abs(weights[heaviest] - 1) < kWeightResolution) return AtVertex(corners[heaviest]);
  // Mode 1 goes on to the side however far the point is from it; mode 3 does so only when the
  // lightest weight is almost 0.
  if (mode != 1 && !(std::abs(weights[lightest]) < kWeightResolution)) return inside;
  // Side i runs from corner i to the next one, so the side facing corner 2 is side 0. The clamp
  // removes what the slack above let through.
  const int i = (lightest + 1) % 3;
  return MakePointOnEdge(m_Mesh, triangle, i, std::clamp(flat.GetWeightOnSide(i), 0.0, 1.0));
}

int DropPath::GetElemType(const PathPoint& from, const PathPoint& to) const {
  const PointPos &a = from.m_Pos, &b = to.m_Pos;
  if (a.m_Kind == PointPos::InTriangle || b.m_Kind == PointPos::InTriangle) return PathElem::AcrossTriangle;
  if (a.m_Kind == PointPos::OnVertex && b.m_Kind == PointPos::OnVertex) return PathElem::AlongEdge;
  if (a.m_Kind == PointPos::OnEdge && b.m_Kind == PointPos::OnEdge) {
    // The same triangle and first corner mean the same side, and a path has no step between two
    // points inside one side.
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
  // A vertex at an end of the edge is reached along it, any other across the triangle: for edge
  // {4, 9}, vertex 9 gives AlongEdge and vertex 2 AcrossTriangle.
  return edge.first == vertex || edge.second == vertex ? PathElem::AlongEdge : PathElem::AcrossTriangle;
}

std::pair<int, int> DropPath::GetCommonTriangle(const PathPoint& a, const PathPoint& b) const {
  // A vertex lies on all triangles around it, a point on an edge on the two beside it, and an
  // inner point on its own.
  const auto trianglesAt = [&](const PointPos& position) -> std::vector<int> {
    if (position.m_Kind == PointPos::OnVertex) {
      const std::span<const int> around = m_Mesh.GetFacetNeighborsOfVertex(position.m_Index);
      return {around.begin(), around.end()};
    }
    if (position.m_Kind != PointPos::OnEdge) return {position.m_Index};
    return {position.m_Index, GetTwinPosition(m_Mesh, position).m_Index};
  };
  // Comparing vertex pairs also finds the same edge when the two points name it from different
  // triangles.
  if (a.m_Pos.m_Kind == PointPos::OnEdge && b.m_Pos.m_Kind == PointPos::OnEdge &&
      GetEdgeOfPosition(a) == GetEdgeOfPosition(b)) {
    m_Run.ReportError(kInsideOneEdge);
    throw VRKInternalError("one point should have been on a vertex", "VRKPolyDropPathOnTerrainOperatorImpl");
  }
  const std::vector<int> atB = trianglesAt(b.m_Pos);
  // Zero stands for no triangle and must not count as a match. If several triangles are shared,
  // the first in the order of those at a is taken.
  for (const int t : trianglesAt(a.m_Pos))
    if (t != 0 && std::find(atB.begin(), atB.end(), t) != atB.end()) return {GetElemType(a, b), t};
  return {GetElemType(a, b), 0};
}
