#include "flows_paths/catchment.h"

#include "system/number_set.h"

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

// Climbs from vertex to vertex, from each once.
class Catchment::Border {
 public:
  Border(Catchment& ground, const std::function<bool(int vertex)>& isInPart)
      : m_Ground(ground), m_Drop(ground.m_Drop), m_IsInPart(isInPart) {}

  void StartAtSaddle(int vertex) { Visit(vertex, false); }
  void StartAtPlace();
  void Climb();
  std::vector<Path_t> TakeLines() { return std::move(m_Lines); }

 private:
  void Visit(int vertex, bool isOnBorder) {
    const bool isNew = m_IsVisited.Insert(vertex);
    // A border may come to a vertex later, and must not end there either.
    const bool isReached = isOnBorder && m_IsOnBorder.Insert(vertex) && m_IsDeadEnd.Contains(vertex);
    if (isNew || isReached) m_Waiting.push_back(vertex);
  }
  void Visit(const PathPoint& point, bool isOnBorder) {
    if (point.m_Pos.m_Kind == PointPos::OnVertex && m_IsInPart(point.m_Pos.m_Index))
      Visit(point.m_Pos.m_Index, isOnBorder);
  }
  void AddLine(Path_t climb) {
    Visit(climb.back().m_End, true);
    m_Lines.push_back(std::move(climb));
  }
  bool ClimbAlong(int vertex, const Slope& way);

  Catchment& m_Ground;
  const VRKPolyDropPathOnTerrainOperatorImpl& m_Drop;
  const std::function<bool(int vertex)>& m_IsInPart;
  std::vector<int> m_Waiting;
  VRKNumberSet m_IsVisited;
  VRKNumberSet m_IsOnBorder;  // a border has come to it
  VRKNumberSet m_IsDeadEnd;   // none leads on from it
  std::vector<Path_t> m_Lines;
};

void Catchment::Border::StartAtPlace() {
  const auto& [point, position] = m_Ground.m_Place;
  if (position.m_Kind == PointPos::OnVertex) Visit(m_Ground.m_Place, false);
  if (position.m_Kind != PointPos::OnEdge) return;
  for (const PointPos& side : {position, GetTwinPosition(m_Drop.GetMesh(), position)}) {
    Path_t climb;
    if (side) m_Drop.Run(PathPoint{point, side}, kAscending, climb);
    for (const PathElem& element : climb) Visit(element.m_End, true);
    m_Lines.push_back(std::move(climb));
  }
}

// True when the water on both sides of the way arrives differently.
bool Catchment::Border::ClimbAlong(int vertex, const Slope& way) {
  const auto [left, right] = m_Ground.m_Parting.FollowBeside(vertex, way);
  const bool isLeft = m_Ground.Takes(left), isRight = m_Ground.Takes(right);
  if (isLeft == isRight && isLeft == m_Ground.TakesFrom(vertex)) return false;
  Path_t climb;
  if (m_Drop.ClimbToVertex(vertex, way, climb) < 0 || climb.empty()) return false;
  if (isLeft != isRight) {
    AddLine(std::move(climb));
    return true;
  }
  // Ground hangs on the vertex by a line only: that is no border, but there may be one farther up.
  const PathPoint& end = climb.back().m_End;
  if (end.m_Pos.m_Kind == PointPos::OnVertex && m_Ground.TakesFrom(end.m_Pos.m_Index) != isLeft)
    Visit(end, false);
  return false;
}

// A border that passes a vertex very closely is moved onto it, where all waters may look alike: then it
// climbs on by the steepest way. On the border of the terrain it may end.
void Catchment::Border::Climb() {
  while (!m_Waiting.empty()) {
    const int vertex = m_Waiting.back();
    m_Waiting.pop_back();
    const std::vector<Slope> ways = m_Drop.GetSlopesAtVertices().GetAll(vertex, kAscending);
    bool goesOn = false;
    for (const Slope& way : ways) goesOn |= ClimbAlong(vertex, way);
    if (goesOn || ways.empty() || m_Drop.GetSlopesAtVertices().IsOnBorder(vertex)) continue;
    m_IsDeadEnd.Insert(vertex);
    if (!m_IsOnBorder.Contains(vertex)) continue;
    Path_t climb;
    if (m_Drop.ClimbToVertex(vertex, ways[0], climb) >= 0 && !climb.empty()) AddLine(std::move(climb));
  }
}

std::vector<Catchment::Path_t> Catchment::FindBorder(const std::vector<int>& saddles,
                                                     const std::function<bool(int vertex)>& isInPart) {
  Border border(*this, isInPart);
  for (const int vertex : saddles) border.StartAtSaddle(vertex);
  border.StartAtPlace();
  border.Climb();
  return border.TakeLines();
}
