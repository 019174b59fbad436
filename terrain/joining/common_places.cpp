#include "joining/common_places.h"

#include <algorithm>
#include <cmath>
#include <utility>

#include "joining/point_tree.h"
#include "joining/upright_triangle.h"
#include "mesh/facet_geometry.h"

namespace {

constexpr int kNone = -1;

int CountVertices(const std::vector<TerrainPiece>& pieces) {
  int count = 0;
  for (const TerrainPiece& piece : pieces) count += piece.mesh.GetNbVertices();
  return count;
}

// The corner (0, 1 or 2) of a narrow triangle that lies within reach of its longest side, seen from above; −1
// when it is not narrow.
int FindCornerBesideSide(const std::array<VRKMathPoint, 3>& corners, double reach) {
  double longest = 0;  // squared
  int across = -1;
  for (int k = 0; k < 3; ++k) {
    const VRKMathVector side = corners[(k + 1) % 3] - corners[k];
    if (const double square = side.x * side.x + side.y * side.y; square > longest) {
      longest = square;
      across = (k + 2) % 3;
    }
  }
  const double area = VRKFacetDoubledArea(corners).z;
  return area * area <= reach * reach * longest ? across : -1;
}

}  // namespace

struct CommonPlaces::BesideWall {
  int place;
  HeightRange heights;  // of one of its triangles there
  bool isNear;          // whatever its heights
};

CommonPlaces::CommonPlaces(const std::vector<TerrainPiece>& pieces, const JoiningLimits& limits)
    : m_Pieces(pieces), m_Limits(limits), m_LastInCell(CountVertices(pieces)) {
  m_Places.reserve(CountVertices(pieces));
  for (int piece = 0; piece < static_cast<int>(pieces.size()); ++piece) AddPlaces(piece);
  AddHeightsOfWalls();
  JoinPlaces();
}

CommonPlaces::Cell CommonPlaces::GetCell(double x, double y) const {
  const double perLength = m_Limits.farthest > 0 ? 1 / (16 * m_Limits.farthest) : 0;
  return {std::floor(perLength * x), std::floor(perLength * y)};
}

// Calls visit(number, distance) for the places that may be one with a point.
template <class Visit>
void CommonPlaces::ForEachNear(double x, double y, Visit&& visit) const {
  const double reach = m_Limits.farthest;
  const Cell low = GetCell(x - reach, y - reach), high = GetCell(x + reach, y + reach);
  for (double column = low[0]; column <= high[0]; ++column)
    for (double row = low[1]; row <= high[1]; ++row)
      for (int i = FindLastIn({column, row}); i != kNone; i = m_Places[i].formerInCell)
        if (const double distance = m_Places[i].DistanceTo(x, y); distance <= reach) visit(i, distance);
}

int CommonPlaces::FindLastIn(const Cell& cell) const {
  const int* last = m_LastInCell.Find(cell);
  return last ? *last : kNone;
}

void CommonPlaces::AddPlaces(int piece) {
  const auto& [mesh, kinds] = m_Pieces[piece];
  std::vector<int>& numbers =
      m_Numbers.emplace_back(static_cast<std::size_t>(mesh.GetNbVertices()) + 1, kNone);
  for (const int t : mesh.GetTriangleIterator()) {
    if (kinds[t] == TerrainPiece::Kind::None) continue;
    for (const int v : mesh.GetTriangle(t)) {
      if (numbers[v] == kNone) numbers[v] = AddPoint(piece, mesh.GetVertexPosition(v));
      m_Places[numbers[v]].isAtWall |= kinds[t] == TerrainPiece::Kind::Wall;
      m_Places[numbers[v]].isOnSeam |= kinds[t] != TerrainPiece::Kind::Surface;
    }
    if (const int corner = FindCornerBesideSide(mesh.GetTrianglePositions(t), m_Limits.farthest); corner >= 0)
      m_Places[numbers[mesh.GetTriangle(t)[corner]]].isBesideSide = true;
  }
  for (const int v : mesh.GetVertexIterator())
    if (const int number = numbers[v]; number != kNone && m_Places[number].piece == piece)
      m_Places[number].isAtBorder |= mesh.IsBoundaryVertex(v);
}

int CommonPlaces::AddPoint(int piece, const VRKMathPoint& p) {
  const int next = GetCount();
  int number = next, first = next;  // unless others lie near
  ForEachNear(p.x, p.y, [&](int i, double distance) {
    if (distance <= m_Limits.lastDigits)
      number = i;
    else
      m_Places[i].first = first = kNone;
  });
  if (number == next) {
    const Cell cell = GetCell(p.x, p.y);
    m_Places.push_back({p.x, p.y, {p.z, p.z}, piece, FindLastIn(cell), first});
    m_LastInCell.Update(cell, next);
  } else {
    m_Places[number].heights.Add(p.z);
    if (first == kNone) m_Places[number].first = kNone;
  }
  return number;
}

// So the ground at the foot of a wall and that at its top find each other, also where the wall is a third
// piece, stands in several courses, or has no point there.
void CommonPlaces::AddHeightsOfWalls() {
  std::vector<BesideWall> found = FindPlacesBesideWalls();
  std::ranges::stable_sort(found, {}, &BesideWall::place);
  for (auto first = found.begin(); first != found.end();) {
    Place& place = m_Places[first->place];
    const auto end =
        std::find_if(first, found.end(), [&](const BesideWall& b) { return b.place != first->place; });
    for (auto rest = first; rest != end;) {
      const auto touching = std::partition(rest, end, [&](const BesideWall& beside) {
        return beside.isNear || place.heights.Touches(beside.heights, m_Limits.step);
      });
      if (touching == rest) break;
      for (; rest != touching; ++rest) place.heights.Add(rest->heights);
      place.isAtWall = place.isOnSeam = true;
    }
    first = end;
  }
}

std::vector<CommonPlaces::BesideWall> CommonPlaces::FindPlacesBesideWalls() const {
  std::vector<int> places;
  std::vector<VRKMathPoint2D> positions;
  bool hasWalls = false;
  for (int i = 0; i < GetCount(); ++i) {
    hasWalls |= m_Places[i].isAtWall;
    if (!m_Places[i].isAtBorder && !m_Places[i].isAtWall) continue;
    places.push_back(i);
    positions.push_back(m_Places[i].GetPosition());
  }
  std::vector<BesideWall> found;
  if (!hasWalls) return found;
  const PlanPointTree tree(std::move(positions));
  for (const auto& [mesh, kinds] : m_Pieces)
    for (const int t : mesh.GetTriangleIterator()) {
      if (kinds[t] != TerrainPiece::Kind::Wall) continue;
      const UprightTriangle wall(mesh.GetTrianglePositions(t));
      const VRKMathPoint &a = wall.GetStart(), &b = wall.GetEnd();
      tree.ForEachNear({a.x, a.y}, {b.x, b.y}, m_Limits.farthest, [&](int point) {
        const Place& place = m_Places[places[point]];
        const double along = wall.GetPlace({place.x, place.y, 0});
        const VRKMathPoint foot = Lerp(a, b, along);
        const double distance = place.DistanceTo(foot.x, foot.y);
        const HeightRange heights = wall.GetHeights(along);
        if (distance <= m_Limits.farthest && !(place.isAtWall && place.heights.Holds(heights)))
          found.push_back({places[point], heights, distance <= m_Limits.near});
      });
    }
  return found;
}

// Walls first, from the lowest up: the ground at their foot and that at their top may be two other pieces,
// and each of their courses, too.
void CommonPlaces::JoinPlaces() {
  std::vector<int> besideOthers;
  for (int i = 0; i < GetCount(); ++i)
    if (m_Places[i].first == kNone) besideOthers.push_back(i);
  std::ranges::stable_sort(besideOthers, {}, [&](int i) {
    return m_Places[i].isAtWall ? m_Places[i].heights.low : VRKMathInfinite;
  });
  for (const int i : besideOthers) {
    const int first = m_Places[i].first = FindFirst(i);
    m_Places[first].heights.Add(m_Places[i].heights);
    m_Places[first].isAtWall |= m_Places[i].isAtWall;
    m_Places[first].isOnSeam |= m_Places[i].isOnSeam;
    m_Places[first].isBesideSide |= m_Places[i].isBesideSide;
    m_Places[first].isAtBorder |= m_Places[i].isAtBorder;
  }
}

// The nearest one that is one with this place and has not joined another; itself if there is none.
int CommonPlaces::FindFirst(int place) const {
  const Place& p = m_Places[place];
  std::pair nearest{VRKMathInfinite, place};
  ForEachNear(p.x, p.y, [&](int i, double distance) {
    if (m_Places[i].first == i && AreOne(place, i)) nearest = std::min(nearest, {distance, i});
  });
  const int first = nearest.second;
  return first == place || p.isAtWall || !IsCornerBetween(place, first) ? first : place;
}

// Whether a surface of another height has its corner between two places: one that moved past it would draw
// its sides across. Between is what lies nearer to both than they do to each other (Toussaint 1980), or
// about as near to the one that moves.
bool CommonPlaces::IsCornerBetween(int from, int to) const {
  constexpr double kAboutAsNear = 1.1;
  const Place &p = m_Places[from], &q = m_Places[to];
  const double distance = p.DistanceTo(q);
  bool isBetween = false;
  ForEachNear(p.x, p.y, [&](int i, double fromP) {
    isBetween = isBetween || (fromP < kAboutAsNear * distance && m_Places[i].DistanceTo(q) < distance &&
                              !AreOne(from, i) && !AreOne(i, to));
  });
  return isBetween;
}

// Of two that are within reach.
bool CommonPlaces::AreOne(int i, int k) const {
  const Place &a = m_Places[i], &b = m_Places[k];
  return a.DistanceTo(b) <= m_Limits.near || a.heights.Touches(b.heights, m_Limits.step) || !a.isAtBorder ||
         !b.isAtBorder;
}
