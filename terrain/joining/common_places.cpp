/*
 * Gives the vertices of all pieces their places in the plan and gathers at each place what the
 * triangles around it tell. The constructor takes the pieces in order and looks each point up in a
 * grid of cells. The places of a cell and the bodies at a place form chains of indices, newest
 * first. A place ends up with its own number as `first`, or with none where others lie near, which
 * leaves the choice to the joining.
 */
#include "joining/common_places.h"

#include "joining/upright_triangle.h"

namespace {

using Kind = TerrainPiece::Kind;

int CountVertices(const std::vector<TerrainPiece>& pieces) {
  int count = 0;
  for (const TerrainPiece& piece : pieces) count += piece.mesh.GetNbVertices();
  return count;
}

}  // namespace

// Cells are 16 times as wide as the reach, so a search, two reaches wide, meets at most two
// columns and two rows. Without a reach all points fall into one cell.
CommonPlaces::CommonPlaces(const std::vector<TerrainPiece>& pieces, const JoiningLimits& limits)
    : m_LastDigits(limits.lastDigits),
      m_Reach(limits.farthest),
      m_CellsPerLength(m_Reach > 0 ? 1 / (16 * m_Reach) : 0),
      m_LastInCell(CountVertices(pieces)) {
  m_Places.reserve(CountVertices(pieces));
  for (std::size_t i = 0; i < pieces.size(); ++i) AddPiece(pieces[i], limits.reachByPiece[i]);
}

void CommonPlaces::AddPiece(const TerrainPiece& piece, const JoiningLimits::Reach& reach) {
  const VRKIPolyMesh& mesh = piece.mesh;
  const std::vector<Kind>& kinds = piece.kinds;
  std::vector<int>& numbers =
      m_Numbers.emplace_back(static_cast<std::size_t>(mesh.GetNbVertices()) + 1, kNone);
  for (const int t : mesh.GetTriangleIterator()) {
    const std::array<int, 3> corners = mesh.GetTriangle(t);
    for (const int v : corners) {
      const VRKMathPoint p = mesh.GetVertexPosition(v);
      if (numbers[v] == kNone) numbers[v] = AddPoint({p.x, p.y});
      Place& place = m_Places[numbers[v]];
      place.reach.Add(reach);
      // Such a triangle gives its corners a place and a reach only; the heights stay empty where
      // nothing else stands.
      if (kinds[t] == Kind::None) continue;
      AddBody(place, piece.bodies[t]);
      place.heights.Add(p.z);
      place.isAtWall |= kinds[t] == Kind::Wall;
      place.isOnSeam |= kinds[t] != Kind::Surface;
    }
    if (kinds[t] == Kind::None) continue;
    const std::array<int, 3> beside = piece.GetNeighbors(t);
    for (int k = 0; k < 3; ++k)
      if (beside[k] == 0)
        m_Places[numbers[corners[k]]].isAtBorder = m_Places[numbers[corners[(k + 1) % 3]]].isAtBorder = true;
  }
  for (const int t : piece.narrow)
    if (kinds[t] != Kind::None) {
      const UprightTriangle triangle(mesh.GetTrianglePositions(t));
      m_Places[numbers[mesh.GetTriangle(t)[triangle.GetCornerBetween()]]].isBesideSide = true;
    }
}

// With last digits of 1 and a reach of 16, a point 0.5 from place 3 and 5 from place 7 gets 3, and
// both places lose their `first`.
int CommonPlaces::AddPoint(const VRKMathPoint2D& p) {
  const int next = GetCount();
  int number = next, first = next;  // unless others lie near
  ForEachNear(p, [&](int i, double distance) {
    if (distance <= m_LastDigits)
      number = i;
    else
      m_Places[i].first = first = kNone;
  });
  if (number == next) {
    const Cell cell = GetCell(p.x, p.y);
    // Reads the last place of the cell before the update below, or the chain would lead back to
    // itself.
    m_Places.push_back({p, FindLastIn(cell), first});
    m_LastInCell.Update(cell, next);
  } else if (first == kNone) {
    m_Places[number].first = kNone;
  }
  return number;
}

bool CommonPlaces::IsOfBody(const Place& place, int body) const {
  for (int i = place.lastBody; i != kNone; i = m_Bodies[i].former)
    if (m_Bodies[i].number == body) return true;
  return false;
}

// May list one twice: where thousands meet, as in a fan, looking for it would cost more.
void CommonPlaces::AddBody(Place& place, int body) {
  if (place.lastBody != kNone && m_Bodies[place.lastBody].number == body) return;
  m_Bodies.push_back({body, place.lastBody});
  place.lastBody = static_cast<int>(m_Bodies.size()) - 1;
}

bool CommonPlaces::HaveCommonBody(int number, int other) const {
  for (int i = m_Places[number].lastBody; i != kNone; i = m_Bodies[i].former)
    if (IsOfBody(m_Places[other], m_Bodies[i].number)) return true;
  return false;
}

void CommonPlaces::JoinBodies(int number, int other) {
  if (number == other) return;
  for (int i = m_Places[other].lastBody; i != kNone; i = m_Bodies[i].former)
    AddBody(m_Places[number], m_Bodies[i].number);
}

// AddBody skips a repeat of the last body, so a second entry in the chain means a second body.
int CommonPlaces::GetOnlyBody(int number) const {
  const int last = m_Places[number].lastBody;
  return last != kNone && m_Bodies[last].former == kNone ? m_Bodies[last].number : kNone;
}
