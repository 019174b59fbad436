#include "flows_paths/catchment.h"

using Arrival = WaterParting::Arrival_t;

Catchment::Catchment(const VRKPolyDropPathOnTerrainOperatorImpl& drop, const WaterParting& parting,
                     const PathPoint& place)
    : m_Drop(drop), m_Parting(parting), m_Place(place) {
  if (place.m_Pos.m_Kind == PointPos::OnVertex) m_Answers.Insert(place.m_Pos.m_Index, true);
  if (place.m_Pos.m_Kind == PointPos::OnEdge) m_Edge = drop.GetEdgeOfPosition(place);
}

// Places along an edge are compared by their distance from its lower end, since an edge may be level.
bool Catchment::JoinsAbove(const Arrival& water) const {
  if (water.m_Edge != m_Edge) return false;
  constexpr double kRounding = 1e-9;
  const PointPos& place = m_Place.m_Pos;
  const double above =
      water.m_Share - (water.m_Vertex == place.m_VertexJ ? place.m_Param : 1 - place.m_Param);
  return above > kRounding || (above > -kRounding && water.m_Beside > 0);
}

bool Catchment::Takes(const Arrival& water) {
  return JoinsAbove(water) || (water.m_Vertex != 0 && TakesFrom(water.m_Vertex));
}

bool Catchment::TakesFrom(int vertex) {
  std::vector<int> way;
  bool isTaken = false;
  while (vertex != 0 && !isTaken) {
    if (const bool* const known = m_Answers.Find(vertex)) {
      isTaken = *known;
      break;
    }
    way.push_back(vertex);
    const Arrival water = m_Parting.FollowFrom(vertex);
    isTaken = JoinsAbove(water);
    vertex =
        m_Drop.IsLower(water.m_Vertex, vertex) ? water.m_Vertex : 0;  // on walls it might run in a circle
  }
  for (const int v : way) m_Answers.Insert(v, isTaken);
  return isTaken;
}

std::vector<Catchment::Path_t> Catchment::FindBorder(const std::vector<int>& saddles,
                                                     const std::function<bool(int vertex)>& isInPart) {
  struct Start {
    int vertex;
    bool isOnBorder;  // a border has come to it
  };
  std::vector<Start> waiting;
  std::vector<Path_t> lines;
  VRKHTable_K_D<int, bool> isVisited;
  for (const int v : saddles)
    if (isVisited.Insert(v, true)) waiting.push_back({v, false});
  const auto visit = [&](const PathPoint& point, bool isOnBorder) {
    const int vertex = point.m_Pos.m_Index;
    if (point.m_Pos.m_Kind == PointPos::OnVertex && isInPart(vertex) && isVisited.Insert(vertex, true))
      waiting.push_back({vertex, isOnBorder});
  };
  if (m_Place.m_Pos.m_Kind == PointPos::OnVertex) visit(m_Place, false);
  if (m_Place.m_Pos.m_Kind == PointPos::OnEdge)
    for (const PointPos& position : {m_Place.m_Pos, GetTwinPosition(m_Drop.GetMesh(), m_Place.m_Pos)}) {
      Path_t climb;
      if (position) m_Drop.Run(PathPoint{m_Place.m_Point, position}, kAscending, climb);
      for (const PathElem& element : climb) visit(element.m_End, true);
      lines.push_back(std::move(climb));
    }

  while (!waiting.empty()) {
    const auto [vertex, isOnBorder] = waiting.back();
    waiting.pop_back();
    const std::vector<Slope> ways = m_Drop.GetSlopesAtVertices().GetAll(vertex, kAscending);
    bool goesOn = false;
    for (const Slope& way : ways) {
      const auto [left, right] = m_Parting.FollowBeside(vertex, way);
      const bool isLeft = Takes(left), isRight = Takes(right), isOwn = TakesFrom(vertex);
      if (isLeft == isRight && isLeft == isOwn) continue;
      Path_t climb;
      if (m_Drop.ClimbToVertex(vertex, way, climb) < 0 || climb.empty()) continue;
      const PathPoint end = climb.back().m_End;
      // Ground may hang on the vertex by a line only: that is no border, but there may be one farther up.
      const bool isBorder = isLeft != isRight;
      if (isBorder || (end.m_Pos.m_Kind == PointPos::OnVertex && TakesFrom(end.m_Pos.m_Index) != isLeft))
        visit(end, isBorder);
      goesOn |= isBorder;
      if (isBorder) lines.push_back(std::move(climb));
    }
    // A border that passes a vertex very closely is moved onto it, where all waters may look alike.
    if (!isOnBorder || goesOn || ways.empty() || m_Drop.GetSlopesAtVertices().IsOnBorder(vertex)) continue;
    Path_t climb;
    if (m_Drop.ClimbToVertex(vertex, ways[0], climb) < 0 || climb.empty()) continue;
    visit(climb.back().m_End, true);
    lines.push_back(std::move(climb));
  }
  return lines;
}
