#include "blocks/water_parting.h"

#include <bit>
#include <utility>

#include "mesh/facet_geometry.h"

using Arrival = WaterParting::Arrival_t;
static constexpr int kDescending = VRKPolyDropPathOnTerrainOperator::kDescending;

WaterParting::WaterParting(const VRKPolyDropPathOnTerrainOperatorImpl& drop)
    : m_Drop(drop),
      m_Mesh(drop.GetMesh()),
      m_Pits(static_cast<std::size_t>(m_Mesh.GetMaxVertexIndex()) + 1) {}

// Beside a border edge the second spot has no triangle.
std::array<WaterParting::Spot_t, 2> WaterParting::GetSpotsBeside(int vertex, const Slope& wayUp) const {
  const StepElem& way = wayUp.m_Elem;
  if (way.m_Type == StepElem::Triangle)
    return {Spot_t{way.m_Index, way.m_Corner, true}, Spot_t{way.m_Index, way.m_Corner, false}};
  const int end = way.m_Index == vertex ? way.m_Other : way.m_Index;
  const std::array<int, 2> triangles = m_Mesh.GetEdgeTrianglePair(vertex, end);
  std::array<Spot_t, 2> spots;
  for (int i = 0; i < 2; ++i) {
    const std::array<int, 3> corners = m_Mesh.GetTriangle(triangles[i]);
    const int corner = VRKFacetCorner(corners, vertex);
    if (corner >= 0) spots[i] = {triangles[i], corner, corners[(corner + 1) % 3] == end};
  }
  return spots;
}

std::array<Arrival, 2> WaterParting::FollowBeside(int vertex, const Slope& wayUp) const {
  const auto [first, second] = GetSpotsBeside(vertex, wayUp);
  const Arrival_t arrival = Follow(first);
  return {arrival, second.m_Triangle != 0 ? Follow(second) : arrival};
}

bool WaterParting::DividesPits(int vertex, const Slope& wayUp) const {
  const auto [first, second] = GetSpotsBeside(vertex, wayUp);
  if (second.m_Triangle == 0) return false;
  // Most edges are crossed from one side to the other, or are rivers.
  if (first.m_Triangle != second.m_Triangle) {
    const int a = m_Drop.GetRunoff(first.m_Triangle, first.GetSide()),
              b = m_Drop.GetRunoff(second.m_Triangle, second.GetSide());
    if (a * b != 0 && (a < 0 || b < 0)) return false;
  }
  const int left = Follow(first).m_Vertex, right = Follow(second).m_Vertex;
  return left != right && FindPit(left) != FindPit(right);
}

// Each vertex that it passes lies lower than the one before; on walls and overhangs it might go round in a
// circle.
Arrival WaterParting::Follow(Spot_t spot) const {
  Arrival_t arrival;
  int vertex = 0;
  do {
    const int next = m_Mesh.GetTriangle(spot.m_Triangle)[spot.m_Corner];
    if (vertex != 0 && !m_Drop.IsLower(next, vertex)) return {vertex};
    if (PassVertex(spot, arrival)) return arrival;
    vertex = next;
  } while (!FollowLine(m_Drop.GetExitFromCorner(spot.m_Triangle, spot.m_Corner),
                       m_Mesh.GetVertexPosition(vertex), spot.m_IsAtNext ? Right : Left, spot, arrival));
  return arrival.m_Vertex != 0 ? arrival : Arrival_t{vertex};
}

// Water close to a vertex runs round it from triangle to triangle. True when a side becomes a river for it;
// else the spot is then in the triangle that leads it away from the vertex.
bool WaterParting::PassVertex(Spot_t& spot, Arrival_t& arrival) const {
  const int vertex = m_Mesh.GetTriangle(spot.m_Triangle)[spot.m_Corner];
  const std::size_t most = 2 * m_Mesh.GetFacetNeighborsOfVertex(vertex).size() + 2;
  for (std::size_t count = 0; count < most; ++count) {
    const bool isFlat = m_Drop.IsFlat(spot.m_Triangle);  // crossed by the water that comes to it
    const Spot_t opposite{spot.m_Triangle, spot.m_Corner, !spot.m_IsAtNext};
    const bool isOverOwn = !isFlat && m_Drop.GetRunoff(spot.m_Triangle, spot.GetSide()) < 0;
    if (!isOverOwn && !isFlat && m_Drop.GetRunoff(spot.m_Triangle, opposite.GetSide()) >= 0) return false;
    if (!isOverOwn) spot = opposite;

    const int side = spot.GetSide(), across = m_Mesh.GetTriangleNeighbors(spot.m_Triangle)[side];
    const int corner = across != 0 ? VRKFacetCorner(m_Mesh.GetTriangle(across), vertex) : -1;
    const Spot_t next{across, corner, !spot.m_IsAtNext};
    if (across == 0 || (!m_Drop.IsFlat(across) && m_Drop.GetRunoff(across, next.GetSide()) <= 0)) {
      arrival = LeaveAlong(spot.m_Triangle, side, vertex);
      return true;
    }
    spot = next;
  }
  arrival = {vertex};
  return true;
}

// A river that water joins at one of its ends.
Arrival WaterParting::LeaveAlong(int triangle, int side, int vertex) const {
  const std::array<int, 3> corners = m_Mesh.GetTriangle(triangle);
  const int a = corners[side], b = corners[(side + 1) % 3], lower = m_Drop.IsLower(a, b) ? a : b;
  return {lower, std::minmax(a, b), lower == vertex ? 0.0 : 1.0, lower == vertex ? 1 : -1};
}

// Along a steepest line, from where it leaves a first triangle. True when it joins a river; else it ends on a
// vertex, which the water passes on its own side.
bool WaterParting::FollowLine(PathPoint exit, const VRKMathPoint& start, Hand hand, Spot_t& spot,
                              Arrival_t& arrival) const {
  VRKMathPoint before = start;
  int triangle = spot.m_Triangle;
  // Between walls that are almost vertical rounding may lead water back to where it has been (Brent 1980).
  std::pair<int, VRKMathPoint> passed;
  for (std::size_t count = 1; exit.m_Pos.m_Kind == PointPos::OnEdge; ++count) {
    const PointPos entry = GetTwinPosition(m_Mesh, exit.m_Pos);
    if (!entry || (!m_Drop.IsFlat(entry.m_Index) && m_Drop.GetRunoff(entry.m_Index, entry.m_CornerI) <= 0)) {
      arrival = JoinRiver(exit, hand);
      return true;
    }
    const PathPoint next = m_Drop.GetExit({exit.m_Point, entry}, exit.m_Point - before);
    const std::pair here{entry.m_Index, exit.m_Point};
    if (!next.m_Pos || here == passed) {
      arrival = JoinRiver(exit, hand);
      return true;
    }
    if (std::has_single_bit(count)) passed = here;
    triangle = entry.m_Index;
    before = exit.m_Point;
    exit = next;
  }
  const int vertex = exit.m_Pos.m_Index;
  if (hand == OnLine || !exit.m_Pos) {
    arrival = {vertex};
    return true;
  }
  spot = {triangle, VRKFacetCorner(m_Mesh.GetTriangle(triangle), vertex), hand == Left};
  return false;
}

// The point is that of the triangle which the water leaves: to its left lies the end of the side.
Arrival WaterParting::JoinRiver(const PathPoint& point, Hand hand) const {
  const PointPos& position = point.m_Pos;
  const int i = position.m_VertexI, j = position.m_VertexJ;
  const bool isDownToJ = m_Drop.IsLower(j, i);
  const int beside = hand == OnLine ? 0 : (hand == Left) == isDownToJ ? -1 : 1;
  return {isDownToJ ? j : i, std::minmax(i, j), isDownToJ ? position.m_Param : 1 - position.m_Param, beside};
}

Arrival WaterParting::FollowFrom(int vertex) const {
  Slope way;
  if (!m_Drop.HasDownSlopes(vertex) || m_Drop.GetFirstSlope(vertex, kDescending, way) < 0) return {};
  const StepElem& step = way.m_Elem;
  if (step.m_Type == StepElem::Edge) {
    const int end = step.m_Index == vertex ? step.m_Other : step.m_Index;
    return {end, std::minmax(vertex, end), 1, 0};
  }
  Spot_t spot{step.m_Index, step.m_Corner};
  Arrival_t arrival;
  FollowLine(MakePointOnEdge(m_Mesh, step.m_Index, (step.m_Corner + 1) % 3, step.m_Param),
             m_Mesh.GetVertexPosition(vertex), OnLine, spot, arrival);
  return arrival;
}

Arrival WaterParting::FollowFrom(const VRKMathPoint& point, int triangle) const {
  Spot_t spot{triangle};
  Arrival_t arrival;
  FollowLine(m_Drop.GetExit({point, PointPos::Inside(triangle)}, {1, 0, 0}), point, OnLine, spot, arrival);
  return arrival;
}

int WaterParting::FindPit(int vertex) const {
  std::vector<int> way;
  int pit = m_Pits[vertex].load(std::memory_order_relaxed);
  while (pit == 0) {
    way.push_back(vertex);
    const int next = FollowFrom(vertex).m_Vertex;
    const bool isPit = next == 0 || !m_Drop.IsLower(next, vertex);
    pit = isPit ? vertex : m_Pits[next].load(std::memory_order_relaxed);
    vertex = next;
  }
  for (const int v : way) m_Pits[v].store(pit, std::memory_order_relaxed);
  return pit;
}
