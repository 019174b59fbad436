#include "joining/joined_places.h"

#include <algorithm>
#include <utility>

#include "joining/place_tree.h"
#include "joining/upright_triangle.h"

namespace {

using Place = CommonPlaces::Place;

// What lies at a wall, seen from above, belongs to it: a terrain has no overhangs. So the ground at the foot
// of a wall and that at its top find each other, also where the wall is a third piece, stands in several
// courses, ends above the ground, or has no point there.
void AddHeightsOfWalls(const std::vector<TerrainPiece>& pieces, const JoiningLimits& limits,
                       CommonPlaces& places) {
  const PlaceTree tree(places, [&](int i) { return places[i].MayBeOnLine(); });
  for (std::size_t number = 0; number < pieces.size(); ++number) {
    const JoiningLimits::Reach& reach = limits.reachByPiece[number];
    for (const int t : pieces[number].narrow) {
      if (pieces[number].kinds[t] != TerrainPiece::Kind::Wall) continue;
      const UprightTriangle wall(pieces[number].mesh.GetTrianglePositions(t));
      const VRKMathPoint &a = wall.GetStart(), &b = wall.GetEnd();
      tree.ForEachNear({a.x, a.y}, {b.x, b.y}, limits.farthest, [&](int near) {
        Place& place = places[near];
        const double along = wall.GetShare({place.position.x, place.position.y, 0});
        const VRKMathPoint foot = Lerp(a, b, along);
        const double distance = (place.position - VRKMathPoint2D{foot.x, foot.y}).Norm();
        if (distance > std::max(place.reach.inPlan, reach.inPlan)) return;
        place.heights.Add(wall.GetHeights(along));
        place.reach.inHeight = std::max(place.reach.inHeight, reach.inHeight);
        place.isAtWall = place.isOnSeam = true;
      });
    }
  }
}

class PlaceJoiner {
 public:
  PlaceJoiner(const JoiningLimits& limits, CommonPlaces& places) : m_Limits(limits), m_Places(places) {}

  // Walls first, from the lowest up: the ground at their foot and that at their top may be two other pieces,
  // and each of their courses, too.
  void Run() {
    std::vector<int> besideOthers;
    for (int i = 0; i < m_Places.GetCount(); ++i)
      if (m_Places[i].HasOthersNear()) besideOthers.push_back(i);
    std::ranges::stable_sort(besideOthers, {}, [&](int i) {
      return m_Places[i].isAtWall ? m_Places[i].heights.low : VRKMathInfinite;
    });
    for (const int i : besideOthers) {
      const Place& place = m_Places[i];
      const int number = m_Places[i].first = FindFirst(i);
      Place& first = m_Places[number];
      m_Places.JoinBodies(number, i);
      first.heights.Add(place.heights);
      first.reach.Add(place.reach);
      first.isAtWall |= place.isAtWall;
      first.isOnSeam |= place.isOnSeam;
      first.isBesideSide |= place.isBesideSide;
      first.isAtBorder |= place.isAtBorder;
      first.isAtOpenSide |= place.isAtOpenSide;
      first.isAtMisfit |= place.isAtMisfit;
    }
  }

 private:
  // The nearest one that is one with this place and has not joined another; itself if there is none.
  int FindFirst(int place) const {
    const Place& p = m_Places[place];
    std::pair nearest{VRKMathInfinite, place};
    m_Places.ForEachNear(p.position, [&](int i, double distance) {
      if (m_Places[i].first == i && AreOne(place, i)) nearest = std::min(nearest, {distance, i});
    });
    const int first = nearest.second;
    return first == place || p.isAtWall || !IsCornerBetween(place, first) ? first : place;
  }

  // Whether a surface of another height has its corner between two places: one that moved past it would draw
  // its sides across. Between is what lies nearer to both than they do to each other (Toussaint 1980), or
  // about as near to the one that moves.
  bool IsCornerBetween(int from, int to) const {
    constexpr double kAboutAsNear = 1.1;
    const Place &p = m_Places[from], &q = m_Places[to];
    const double distance = p.DistanceTo(q);
    bool isBetween = false;
    m_Places.ForEachNear(p.position, [&](int i, double fromP) {
      isBetween = isBetween || (fromP < kAboutAsNear * distance && m_Places[i].DistanceTo(q) < distance &&
                                !AreOne(from, i) && !AreOne(i, to));
    });
    return isBetween;
  }

  // Of two that lie near.
  bool AreOne(int i, int k) const {
    const Place &a = m_Places[i], &b = m_Places[k];
    if (a.heights.IsEmpty() || b.heights.IsEmpty()) return false;  // of a floor
    if (m_Places.HaveCommonBody(i, k) && !(a.isAtMisfit && b.isAtMisfit)) return false;
    if (!a.IsWithinReachOf(b)) return false;
    return a.DistanceTo(b) <= m_Limits.near ||
           a.heights.Touches(b.heights, std::max({m_Limits.inHeight, a.reach.inHeight, b.reach.inHeight})) ||
           !a.isAtBorder || !b.isAtBorder;
  }

  const JoiningLimits& m_Limits;
  CommonPlaces& m_Places;
};

}  // namespace

void JoinPlaces(const std::vector<TerrainPiece>& pieces, const JoiningLimits& limits, CommonPlaces& places) {
  AddHeightsOfWalls(pieces, limits, places);
  PlaceJoiner(limits, places).Run();
}
