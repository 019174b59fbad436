#include "part_surface/opposite_rounds.h"

#include <algorithm>
#include <utility>

// The tip of a fan has thousands of neighbours, and no round ends there.
static constexpr std::size_t kMostTriangles = 64;

bool OppositeRounds::MeetAt(int corner) const {
  constexpr double kSameAxis = 0.9;  // cosine
  if (m_Mesh.GetFacetNeighborsOfVertex(corner).size() > kMostTriangles) return false;
  VRKRawCollint around;
  m_Mesh.GetVertexNeighborsOfVertex(corner, around);
  for (int i = 1; i <= around.Size(); ++i)
    for (int k = i + 1; k <= around.Size(); ++k) {
      const VRKMathPoint p = m_Mesh.GetVertexPosition(corner);
      const bool isLine =
          Dot(m_Mesh.GetVertexPosition(around[i]) - p, m_Mesh.GetVertexPosition(around[k]) - p) < 0 &&
          GetTurn(around[i], corner, around[k]) == VRKMathVector{};
      if (!isLine) continue;
      const auto first = FindBendIntoStrip(corner, around[i]);
      const auto second = first ? FindBendIntoStrip(corner, around[k]) : std::nullopt;
      if (second && Dot(*first, *second) > kSameAxis) return true;
    }
  return false;
}

// The axis of the first bend on a line, where a strip as wide as the way to there begins.
std::optional<VRKMathVector> OppositeRounds::FindBendIntoStrip(int from, int to) const {
  constexpr double kAlike = 1.3;  // times
  const auto first = FindBend(from, to);
  if (!first || first->next == 0) return std::nullopt;
  const auto second = FindBend(first->corner, first->next);
  if (!second) return std::nullopt;
  const auto [narrow, wide] = std::minmax(first->distance, second->distance);
  return wide <= kAlike * narrow ? std::optional(first->axis) : std::nullopt;
}

// None within some corners. Where the surface ends, the line does as well.
std::optional<OppositeRounds::Bend> OppositeRounds::FindBend(int from, int to) const {
  constexpr int kMostCorners = 8;
  double distance = 0;
  for (int i = 0; i < kMostCorners; ++i) {
    distance += m_Mesh.GetVertexPosition(from).DistanceTo(m_Mesh.GetVertexPosition(to));
    const int next = FindAhead(from, to);
    const VRKMathVector turn = next == 0 ? VRKMathVector() : GetTurn(from, to, next);
    if (next == 0 || turn != VRKMathVector{}) return Bend{to, next, turn, distance};
    from = std::exchange(to, next);
  }
  return std::nullopt;
}

// The neighbour of a corner that lies most nearly in the direction in which a line comes there; 0 where none
// does. Squares spare the roots: this is asked all over a fine mesh.
int OppositeRounds::FindAhead(int from, int to) const {
  constexpr double kLeast = 0.6;  // cosine; from strip to strip a round turns by less
  const VRKMathPoint place = m_Mesh.GetVertexPosition(to);
  const VRKMathVector direction = place - m_Mesh.GetVertexPosition(from);
  double nearest = kLeast * kLeast * direction.SquareNorm();
  int ahead = 0;
  const std::span<const int> around = m_Mesh.GetFacetNeighborsOfVertex(to);
  if (around.size() > kMostTriangles) return 0;
  for (const int t : around)
    for (const int next : m_Mesh.GetTriangle(t)) {
      const VRKMathVector way = m_Mesh.GetVertexPosition(next) - place;
      const double along = Dot(way, direction), square = way.SquareNorm();
      if (!(along > 0 && along * along > nearest * square)) continue;
      nearest = along * along / square;
      ahead = next;
    }
  return ahead;
}

// The axis about which a line turns at a corner; zero where it goes on straight.
VRKMathVector OppositeRounds::GetTurn(int before, int corner, int after) const {
  const VRKMathPoint a = m_Mesh.GetVertexPosition(before), b = m_Mesh.GetVertexPosition(corner),
                     c = m_Mesh.GetVertexPosition(after);
  const VRKMathVector turn = Cross(b - a, c - b);
  return turn.SquareNorm() <= m_Limit * m_Limit * (c - a).SquareNorm() ? VRKMathVector() : turn.Normalized();
}
