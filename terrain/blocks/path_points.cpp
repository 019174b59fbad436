/*
 * Places points on the vertices, edges and triangles of a mesh for paths across terrain, and
 * answers questions about such points. A position names its place by numbers of the mesh and, on
 * an edge, by the weight of the corner where the side starts; point and position are made
 * together, so that both tell the same place. Points on edges go through one function that fixes
 * their rounding, and both the change to the triangle across and the restoring of heights build
 * upon the weight it stores.
 */
#include "blocks/path_points.h"

#include <algorithm>
#include <cmath>

#include "blocks/flat_triangle.h"
#include "mesh/facet_geometry.h"

PathPoint MakePointOnEdge(const VRKIPolyMesh& mesh, int triangle, int cornerI, double param) {
  const int cornerJ = (cornerI + 1) % 3;
  const std::array<int, 3> corners = mesh.GetTriangle(triangle);
  const int i = corners[cornerI], j = corners[cornerJ];
  const bool isFirstLower = i < j;
  constexpr double kGrid = 1099511627776.0;  // 2⁴⁰
  // A param of 0.25 at the higher-numbered end gives w = 0.75 for the lower one, and 1 − w puts
  // 0.25 back into the position. Rounding comes after the change of ends, so that both triangles
  // round the weight of the same vertex.
  const double w = std::round((isFirstLower ? param : 1 - param) * kGrid) / kGrid;
  const VRKMathPoint low = mesh.GetVertexPosition(isFirstLower ? i : j),
                     high = mesh.GetVertexPosition(isFirstLower ? j : i);
  return {Lerp(high, low, w), {PointPos::OnEdge, triangle, cornerI, cornerJ, i, j, isFirstLower ? w : 1 - w}};
}

PathPoint MakeExit(const VRKIPolyMesh& mesh, int triangle, int cornerI, double param) {
  // The param weighs corner I, so near 0 the exit is at corner J. Values outside 0 to 1 end at a
  // vertex too: −0.2 at J, 1.2 at I.
  const bool isAtJ = param < kNearestExit;
  if (!isAtJ && !(param > 1 - kNearestExit)) return MakePointOnEdge(mesh, triangle, cornerI, param);
  const int vertex = mesh.GetTriangle(triangle)[isAtJ ? (cornerI + 1) % 3 : cornerI];
  return {mesh.GetVertexPosition(vertex), PointPos::AtVertex(vertex)};
}

std::optional<double> CrossOppositeSide(const VRKIPolyMesh& mesh, int triangle, int corner,
                                        const VRKMathVector& direction) {
  const std::array<VRKMathPoint, 3> p = mesh.GetTrianglePositions(triangle);
  const VRKMathPoint &next = p[(corner + 1) % 3], &last = p[(corner + 2) % 3];
  const VRKMathVector side = next - last, n = Cross(direction, side);
  const double sine = VRKGetDefaultTolerance().GetParallelEpsilon();
  // Compares the square of a sine with that of the tolerance, which saves the roots. As a negated
  // > it gives none for NaN as well.
  if (!(n.SquareNorm() > sine * sine * side.SquareNorm() * direction.SquareNorm())) return std::nullopt;
  // With the corner at (0, 0), next at (1, 0), last at (0, 1) and direction (3, 1), n is −4 and
  // the first product −3: 12 / 16 = 0.75, the weight of next at (0.75, 0.25).
  return Dot(Cross(last - p[corner], direction), n) / n.SquareNorm();
}

bool IsOnMesh(const VRKIPolyMesh& mesh, const PointPos& position) {
  // The index is a vertex number here and a triangle number below, so the kind must be asked
  // first.
  if (position.m_Kind == PointPos::OnVertex) return mesh.IsValidVertex(position.m_Index);
  if (!mesh.IsValidTriangle(position.m_Index)) return false;
  if (position.m_Kind == PointPos::InTriangle) return true;
  return position.m_Kind == PointPos::OnEdge && position.m_CornerI >= 0 && position.m_CornerI < 3 &&
         position.m_CornerJ == (position.m_CornerI + 1) % 3;
}

namespace {
// The corner from which a triangle runs from a to b, −1 when it does not.
int FindSide(const VRKIPolyMesh& mesh, int triangle, int a, int b) {
  const std::array<int, 3> corners = mesh.GetTriangle(triangle);
  const int corner = VRKFacetCorner(corners, a);
  return corner >= 0 && corners[(corner + 1) % 3] == b ? corner : -1;
}
}  // namespace

PointPos GetTwinPosition(const VRKIPolyMesh& mesh, const PointPos& position) {
  int across = mesh.GetTriangleNeighbors(position.m_Index)[position.m_CornerI];
  if (across == 0) return {};
  const std::array<int, 3> corners = mesh.GetTriangle(position.m_Index);
  const int i = corners[position.m_CornerI], j = corners[position.m_CornerJ];
  int side = FindSide(mesh, across, j, i);
  if (side < 0) {  // one of more than two triangles: another may run along the edge the other way
    VRKRawCollint triangles;
    mesh.GetEdgeTriangles(i, j, triangles);
    for (const int triangle : triangles) {
      across = triangle;
      side = FindSide(mesh, triangle, j, i);
      if (side >= 0) break;
    }
    if (side < 0) return {};
  }
  // The corners change places, so the weight becomes that of j: 0.25 here is 0.75 across.
  return {PointPos::OnEdge, across, side, (side + 1) % 3, j, i, 1 - position.m_Param};
}

void RestoreHeights(const VRKIPolyMesh& mesh, std::vector<PathElem>& path) {
  const auto restore = [&](PathPoint& point) {
    const PointPos& position = point.m_Pos;
    const double w = position.m_Param;
    if (position.m_Kind == PointPos::OnVertex) point.m_Point.z = mesh.GetVertexPosition(position.m_Index).z;
    if (position.m_Kind == PointPos::OnEdge)
      point.m_Point.z = (1 - w) * mesh.GetVertexPosition(position.m_VertexJ).z +
                        w * mesh.GetVertexPosition(position.m_VertexI).z;
    if (position.m_Kind == PointPos::InTriangle)
      point = {FlatTriangle(mesh.GetTrianglePositions(position.m_Index), point.m_Point).GetPoint(), position};
  };
  for (PathElem& element : path) {
    restore(element.m_Start);
    restore(element.m_End);
  }
}

bool LiesInside(const PathElem& element, const PathPoint& point) {
  const VRKMathPoint &start = element.m_Start.m_Point, &end = element.m_End.m_Point, &p = point.m_Point;
  const VRKMathVector2D toPoint{p.x - start.x, p.y - start.y}, toEnd{end.x - start.x, end.y - start.y};
  const double along = Dot(toPoint, toEnd), sine = VRKGetDefaultTolerance().GetParallelEpsilon();
  // The ends themselves do not count, and a step without length in plan holds no point, as along
  // is then 0.
  return std::abs(Cross(toPoint, toEnd)) <= sine * toPoint.Norm() * toEnd.Norm() && along > 0 &&
         along < Dot(toEnd, toEnd);
}

// The side opposite the corner with the smallest barycentric coordinate; of equal ones the lower corner
// counts.
PathPoint VRKPolyDropPathOnTerrainOperatorPriv::GetVertexPositionOnBoundary(const VRKMathPoint& point,
                                                                            int triangle) const {
  const FlatTriangle flat(m_Mesh.GetTrianglePositions(triangle), point);
  const std::array<double, 3>& weights = flat.GetWeights();
  const auto opposite = std::min_element(weights.begin(), weights.end()) - weights.begin();
  // A side is numbered by the corner where it starts, the one after the opposite corner: with
  // corner 2 the smallest, this is side 0.
  const int i = flat.IsLine() ? 0 : static_cast<int>(opposite + 1) % 3;
  return MakePointOnEdge(m_Mesh, triangle, i, flat.GetWeightOnSide(i));
}
