#include "flows_paths/common_places.h"

#include <algorithm>
#include <cmath>
#include <utility>

#include "flows_paths/triangles_by_pixel.h"
#include "mesh/facet_geometry.h"
#include "mesh/mesh_copy.h"
#include "system/hash_table.h"

namespace {

using Pieces = std::vector<VRKPolyPtr<VRKIPolyMesh>>;

// How far points may lie apart that are one. Surfaces of different heights are drawn farther apart than
// `near`; what files with few digits hold may be farther off, up to `farthest`.
struct Limits {
  double lastDigits;  // on the plan, by the last of the 15 digits that a file may hold
  double near;        // on the plan, whatever their heights
  double farthest;    // on the plan
  double step;        // in height, where pieces end
};

double GetLastDigits(const Pieces& pieces) {
  double largest = 0;  // coordinate
  for (const auto& piece : pieces) {
    const VRKMathBox box = GetBoxOfTriangles(*piece);
    for (const VRKMathPoint& p : {box.GetLowLimit(), box.GetHighLimit()})
      largest = std::max({largest, std::abs(p.x), std::abs(p.y)});
  }
  return 2e-14 * largest;
}

Limits GetLimits(const Pieces& pieces) {
  constexpr double kSteepGround = 3, kWall = 100;  // slopes
  const double lastDigits = GetLastDigits(pieces);
  double shortest = VRKMathInfinite, area = 0, rise = 0;  // side; doubled area, also times the slope
  for (const auto& piece : pieces)
    for (const int t : piece->GetTriangleIterator()) {
      const std::array<VRKMathPoint, 3> p = piece->GetTrianglePositions(t);
      for (int k = 0; k < 3; ++k) {
        const VRKMathVector side = p[(k + 1) % 3] - p[k];
        if (const double length = std::hypot(side.x, side.y); length > 100 * lastDigits)  // not upright
          shortest = std::min(shortest, length);
      }
      const VRKMathVector normal = VRKFacetDoubledArea(p);
      area += std::abs(normal.z);
      rise += std::min(std::hypot(normal.x, normal.y), kWall * std::abs(normal.z));
    }
  if (shortest == VRKMathInfinite) shortest = 0;
  // No ground is as steep on the whole, however many walls it has: such a plan is in degrees, and tells
  // nothing of heights.
  const bool isInDegrees = rise > kSteepGround * area;
  return {lastDigits, std::max(lastDigits, 1e-5 * shortest), std::max(16 * lastDigits, 1e-3 * shortest),
          isInDegrees ? VRKMathInfinite : 3e-3 * shortest};
}

int CountVertices(const Pieces& pieces) {
  int count = 0;
  for (const auto& piece : pieces) count += piece->GetNbVertices();
  return count;
}

constexpr int kNone = -1;

// What stands above one place of the plan, as the foot and the top of a wall.
struct Place {
  double x, y;
  double low, high;   // heights, of all that have joined it
  int piece;          // the first one there
  int formerInCell;   // the last place before it in the same cell, or none
  int first;          // the place that it has joined, or itself; none until that is known
  bool isAtBorder{};  // of its piece, once that is asked

  double DistanceTo(double toX, double toY) const { return std::hypot(toX - x, toY - y); }
  double DistanceTo(const Place& other) const { return DistanceTo(other.x, other.y); }
  bool IsWall() const { return low < high; }
  void Add(double from, double to) {
    low = std::min(low, from);
    high = std::max(high, to);
  }
};

class PlaceFinder {
 public:
  explicit PlaceFinder(const Pieces& pieces)
      : m_Pieces(pieces),
        m_Limits(GetLimits(pieces)),
        m_LastInCell(CountVertices(pieces)),
        m_IsBorderKnown(pieces.size()) {
    m_Places.reserve(CountVertices(pieces));
    for (int piece = 0; piece < static_cast<int>(pieces.size()); ++piece) AddPlaces(piece);
    JoinPlaces();
  }

  void MoveVertices() const {
    for (std::size_t piece = 0; piece < m_Pieces.size(); ++piece)
      for (const int v : m_Pieces[piece]->GetVertexIterator())
        if (const int number = m_Numbers[piece][v]; number != kNone) {
          const Place& place = m_Places[m_Places[number].first];
          m_Pieces[piece]->SetVertexPosition(v, {place.x, place.y, m_Pieces[piece]->GetVertexPosition(v).z});
        }
  }

 private:
  using Cell = std::array<double, 2>;

  Cell GetCell(double x, double y) const {
    const double perLength = m_Limits.farthest > 0 ? 1 / (16 * m_Limits.farthest) : 0;
    return {std::floor(perLength * x), std::floor(perLength * y)};
  }

  // Calls visit(number, distance) for the places that may be one with a point.
  template <class Visit>
  void ForEachNear(double x, double y, Visit&& visit) const {
    const double reach = m_Limits.farthest;
    const Cell low = GetCell(x - reach, y - reach), high = GetCell(x + reach, y + reach);
    for (double column = low[0]; column <= high[0]; ++column)
      for (double row = low[1]; row <= high[1]; ++row)
        for (int i = FindLastIn({column, row}); i != kNone; i = m_Places[i].formerInCell)
          if (const double distance = m_Places[i].DistanceTo(x, y); distance <= reach) visit(i, distance);
  }
  int FindLastIn(const Cell& cell) const {
    const int* last = m_LastInCell.Find(cell);
    return last ? *last : kNone;
  }

  void AddPlaces(int piece) {
    const VRKIPolyMesh& mesh = *m_Pieces[piece];
    std::vector<int>& numbers =
        m_Numbers.emplace_back(static_cast<std::size_t>(mesh.GetNbVertices()) + 1, kNone);
    for (const int t : mesh.GetTriangleIterator())
      for (const int v : mesh.GetTriangle(t))
        if (numbers[v] == kNone) numbers[v] = AddPoint(piece, mesh.GetVertexPosition(v));
  }

  int AddPoint(int piece, const VRKMathPoint& p) {
    const int next = static_cast<int>(m_Places.size());
    int number = next, first = next;  // unless others lie near
    ForEachNear(p.x, p.y, [&](int i, double distance) {
      if (distance <= m_Limits.lastDigits)
        number = i;
      else
        m_Places[i].first = first = kNone;
    });
    if (number == next) {
      const Cell cell = GetCell(p.x, p.y);
      m_Places.push_back({p.x, p.y, p.z, p.z, piece, FindLastIn(cell), first});
      m_LastInCell.Update(cell, next);
    } else {
      m_Places[number].Add(p.z, p.z);
      if (first == kNone) m_Places[number].first = kNone;
    }
    return number;
  }

  // Walls first, from the lowest up: the ground at their foot and that at their top may be two other pieces,
  // and each of their courses, too.
  void JoinPlaces() {
    std::vector<int> besideOthers;
    for (int i = 0; i < static_cast<int>(m_Places.size()); ++i)
      if (m_Places[i].first == kNone) besideOthers.push_back(i);
    std::ranges::stable_sort(besideOthers, {},
                             [&](int i) { return m_Places[i].IsWall() ? m_Places[i].low : VRKMathInfinite; });
    for (const int i : besideOthers) {
      const int first = m_Places[i].first = FindFirst(i);
      m_Places[first].Add(m_Places[i].low, m_Places[i].high);
    }
  }

  // The nearest one that is one with this place and has not joined another; itself if there is none.
  int FindFirst(int place) {
    const Place& p = m_Places[place];
    std::pair nearest{VRKMathInfinite, place};
    ForEachNear(p.x, p.y, [&](int i, double distance) {
      if (m_Places[i].first == i && AreOne(place, i)) nearest = std::min(nearest, {distance, i});
    });
    const int first = nearest.second;
    return first == place || p.IsWall() || !IsCornerBetween(place, first) ? first : place;
  }

  // Whether a surface of another height has its corner between two places: one that moved past it would draw
  // its sides across. Between is what lies nearer to both than they do to each other (Toussaint 1980), or
  // about as near to the one that moves.
  bool IsCornerBetween(int from, int to) {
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
  bool AreOne(int i, int k) {
    const Place &a = m_Places[i], &b = m_Places[k];
    return a.DistanceTo(b) <= m_Limits.near || std::max(a.low - b.high, b.low - a.high) <= m_Limits.step ||
           !IsAtBorder(i) || !IsAtBorder(k);
  }

  // Of the first piece there. Few pieces are asked: it takes their adjacency.
  bool IsAtBorder(int place) {
    const int piece = m_Places[place].piece;
    if (!m_IsBorderKnown[piece]) {
      for (const int v : m_Pieces[piece]->GetVertexIterator())
        if (const int number = m_Numbers[piece][v]; number != kNone && m_Places[number].piece == piece)
          m_Places[number].isAtBorder |= m_Pieces[piece]->IsBoundaryVertex(v);
      m_IsBorderKnown[piece] = true;
    }
    return m_Places[place].isAtBorder;
  }

  const Pieces& m_Pieces;
  const Limits m_Limits;
  std::vector<std::vector<int>> m_Numbers;  // by piece and vertex: its place
  std::vector<Place> m_Places;
  VRKHTable_K_D<Cell, int> m_LastInCell;
  std::vector<char> m_IsBorderKnown;  // by piece
};

}  // namespace

Pieces CopyToCommonPlaces(const std::vector<const VRKIPolyMesh*>& meshes) {
  Pieces pieces;
  for (const VRKIPolyMesh* mesh : meshes) pieces.push_back(VRKPolyMeshCopier::Copy(*mesh));
  PlaceFinder(pieces).MoveVertices();
  return pieces;
}
