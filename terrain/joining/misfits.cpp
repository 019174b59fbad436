/*
 * Marks the common places where pieces fail to meet. Triangle sides are gathered from all pieces,
 * sorted by places and heights, and merged into lines of the plan, which are open or closed. Open
 * lines are then searched for points that lie on them without being an end, and after that the
 * turned and narrow triangles of each piece are looked at. The results are flags on the places,
 * which are set here and not cleared.
 */
#include "joining/misfits.h"

#include <algorithm>
#include <cmath>
#include <utility>

#include "joining/place_tree.h"
#include "joining/upright_triangle.h"

namespace {

using Kind = TerrainPiece::Kind;
using Place = CommonPlaces::Place;

// Of the triangles of one piece. Only those that may be open or short matter here.
struct Side {
  std::pair<int, int> places;  // increasing numbers
  std::pair<double, double> heights;
  int corner;     // the place of the third one
  int direction;  // of that corner, seen from the first place to the second: 1 left, −1 right, 0 at a wall
  bool isShared;  // within its piece

  // Asked of each side in a group with equal places and heights, against the first of them.
  // Corners on the left and right close a line, since 1 and −1 differ. Sides of walls, with 0,
  // count as alike only where they have the same third corner.
  bool MayFaceGapWith(const Side& other) const {
    return !isShared && (corner == other.corner || (direction != 0 && direction == other.direction));
  }
};

int GetDirection(const Place& from, const Place& to, const Place& corner) {
  // With from (0, 0), to (1, 0) and corner (0, 1) this is 1, so the corner is on the left.
  const double area = Cross(to.position - from.position, corner.position - from.position);
  return area > 0 ? 1 : area < 0 ? -1 : 0;
}

std::vector<Side> GetSides(const std::vector<TerrainPiece>& pieces, const CommonPlaces& places) {
  std::vector<Side> sides;
  const auto mayMatter = [&](const Place& a, const Place& b) {
    return (a.isAtBorder && b.isAtBorder) || (a.HasOthersNear() && b.HasOthersNear());
  };
  for (int number = 0; const TerrainPiece& piece : pieces) {
    const VRKIPolyMesh& mesh = piece.mesh;
    for (const int t : mesh.GetTriangleIterator()) {
      if (piece.kinds[t] == Kind::None) continue;
      const std::array<int, 3> corners = mesh.GetTriangle(t), beside = piece.GetNeighbors(t);
      for (int k = 0; k < 3; ++k) {
        int v = corners[k], w = corners[(k + 1) % 3];
        int a = places.GetOwn(number, v), b = places.GetOwn(number, w);
        const bool isShared = beside[k] != 0;
        // Left out are sides whose ends have become one place, and shared sides seen from the
        // triangle with the higher number, so that they are not listed from both.
        if (a == b || (isShared && beside[k] < t) || !mayMatter(places[a], places[b])) continue;
        // Places and vertices are swapped together: the heights must stay with their ends, and the
        // direction must be seen from the lower place, or sides of different pieces could not be
        // compared.
        if (a > b) {
          std::swap(a, b);
          std::swap(v, w);
        }
        const int corner = places.GetOwn(number, corners[(k + 2) % 3]);
        const int direction =
            piece.kinds[t] == Kind::Surface ? GetDirection(places[a], places[b], places[corner]) : 0;
        sides.push_back({{a, b},
                         {mesh.GetVertexPosition(v).z, mesh.GetVertexPosition(w).z},
                         corner,
                         direction,
                         isShared});
      }
    }
    ++number;
  }
  return sides;
}

// The sides of all pieces as lines of the plan.
class PlanSides {
 public:
  struct Line {
    std::pair<int, int> places;
    bool isOpen;
  };

  explicit PlanSides(std::vector<Side> sides) {
    // Brings equal places together, and equal heights within them: the loop below needs such runs,
    // and Find needs lines ordered by places.
    std::ranges::sort(sides, [](const Side& s, const Side& other) {
      return s.places != other.places ? s.places < other.places : s.heights < other.heights;
    });
    for (auto first = sides.begin(); first != sides.end();) {
      const auto end = std::find_if(first, sides.end(), [&](const Side& side) {
        return side.places != first->places || side.heights != first->heights;
      });
      if (m_Lines.empty() || m_Lines.back().places != first->places)
        m_Lines.push_back({first->places, false});
      // One open group is enough. Say two pieces meet at places 3 and 7, one at heights (10, 10)
      // with its corner on the left, the other at (12, 12) with its corner on the right: neither
      // group has a counterpart, so the line is open.
      m_Lines.back().isOpen |=
          std::all_of(first, end, [&](const Side& side) { return side.MayFaceGapWith(*first); });
      first = end;
    }
  }

  const std::vector<Line>& Get() const { return m_Lines; }
  // Takes the ends in either order. Null also stands for sides that GetSides left out, so it does
  // not prove that no triangle has this side.
  const Line* Find(int place, int other) const {
    const std::pair places(std::min(place, other), std::max(place, other));
    const auto found = std::ranges::lower_bound(m_Lines, places, {}, &Line::places);
    return found != m_Lines.end() && found->places == places ? &*found : nullptr;
  }

 private:
  std::vector<Line> m_Lines;  // by places
};

void FindPointsBesideOpenSides(const PlanSides& sides, double reach, double inHeight, CommonPlaces& places) {
  const PlaceTree onLines(places, [&](int i) { return places[i].MayBeOnLine(); });
  // The top of a wall that leans by a digit belongs to its foot. But where the side to the other end is open,
  // too, there is a slit between them.
  const auto belongsTo = [&](int place, int end, int otherEnd) {
    if (!places[place].IsWithinReachOf(places[end]) || !sides.Find(place, end)) return false;
    const PlanSides::Line* other = sides.Find(place, otherEnd);
    return !other || !other->isOpen;
  };
  // Walls have heights of their own.
  const auto passesAtHeight = [&](const Place& a, const Place& b, double along, const Place& p) {
    if (a.isAtWall || b.isAtWall || p.isAtWall) return true;
    const HeightRange heights{std::lerp(a.heights.low, b.heights.low, along),
                              std::lerp(a.heights.high, b.heights.high, along)};
    return heights.Touches(p.heights,
                           std::max({inHeight, a.reach.inHeight, b.reach.inHeight, p.reach.inHeight}));
  };
  for (const auto& [ends, isOpen] : sides.Get()) {
    if (!isOpen) continue;
    const auto [from, to] = ends;
    Place &a = places[from], &b = places[to];
    const VRKMathVector2D way = b.position - a.position;
    // The tree is asked with the longest reach of all pieces. The test inside narrows this to the
    // largest reach of the three places at hand.
    onLines.ForEachNear(a.position, b.position, reach, [&, from = from, to = to](int number) {
      Place& p = places[number];
      const VRKMathVector2D toP = p.position - a.position;
      // For a (0, 0), b (10, 0) and p (4, 0.01) this is 0.4, and the distance below is 0.01.
      // Beyond an end it is clamped to 0 or 1, so that the distance is measured from that end.
      const double along = std::clamp(Dot(toP, way) / Dot(way, way), 0.0, 1.0);
      if (number == from || number == to ||
          (toP - along * way).Norm() > std::max({a.reach.inPlan, b.reach.inPlan, p.reach.inPlan}) ||
          !passesAtHeight(a, b, along, p))
        return;
      if (belongsTo(number, from, to) || belongsTo(number, to, from)) return;
      a.isAtMisfit = b.isAtMisfit = p.isAtMisfit = true;
    });
  }
}

// As modellers and transforms leave the tops of walls.
bool StandsAHairBesideItsFoot(const std::array<VRKMathPoint, 3>& corners, double hair) {
  const UprightTriangle triangle(corners);
  // Tops exactly above their foot need no mark. The rise must exceed the hair, or a tiny flat
  // triangle could pass for one that leans.
  return triangle.GetRise() > hair && triangle.HasUprightSide(hair) && !triangle.HasUprightSide(0);
}

void SetMisfits(const TerrainPiece& piece, int number, double hair, CommonPlaces& places) {
  const auto set = [&](int t) {
    for (const int v : piece.mesh.GetTriangle(t)) places[places.GetOwn(number, v)].isAtMisfit = true;
  };
  // The list may hold triangles of kind None, too, which set no marks.
  for (const int t : piece.turned)
    if (piece.kinds[t] == Kind::Surface) set(t);
  for (const int t : piece.narrow)
    if (piece.kinds[t] != Kind::None && StandsAHairBesideItsFoot(piece.mesh.GetTrianglePositions(t), hair))
      set(t);
}

}  // namespace

void FindMisfits(const std::vector<TerrainPiece>& pieces, const JoiningLimits& limits, CommonPlaces& places) {
  const PlanSides sides(GetSides(pieces, places));
  for (const auto& [ends, isOpen] : sides.Get())
    if (isOpen) places[ends.first].isAtOpenSide = places[ends.second].isAtOpenSide = true;
  FindPointsBesideOpenSides(sides, limits.farthest, limits.inHeight, places);
  for (int number = 0; const TerrainPiece& piece : pieces) SetMisfits(piece, number++, limits.hair, places);
}
