#include "joining/common_lines.h"

#include <algorithm>
#include <cmath>
#include <tuple>

CommonLines::CommonLines(const CommonPlaces& places, const JoiningLimits& limits)
    : m_Places(places),
      m_Limits(limits),
      m_OnLines(places, [&](int i) { return !places.HasJoinedAnother(i) && places[i].MayBeOnLine(); }) {}

// Whether a side may leave its line for a point. Where all fits, it stays, but walls go through the points
// that others have on their line, as sheets that overlap. In degrees, where heights tell nothing apart, that
// would draw terraces together.
bool CommonLines::MayMove(int from, int to, int point) const {
  const CommonPlaces::Place &a = m_Places[from], &b = m_Places[to], &p = m_Places[point];
  if (p.isAtMisfit) return true;
  if (a.isAtWall && b.isAtWall && m_Limits.inHeight < VRKMathInfinite) {
    const int body = m_Places.GetOnlyBody(point);
    const bool isOwn =
        body != CommonPlaces::kNone && m_Places.GetOnlyBody(from) == body && m_Places.GetOnlyBody(to) == body;
    return p.isAtWall && !isOwn;
  }
  return p.isAtOpenSide && !m_Places.HaveCommonBody(point, from) && !m_Places.HaveCommonBody(point, to);
}

std::vector<int> CommonLines::GetBetween(int from, int to) const {
  std::vector<int> between;
  AddBetween(from, to, m_Places[from].isAtMisfit || m_Places[to].isAtMisfit, between);
  return between;
}

// The middle one first: each half then runs past half of the points.
void CommonLines::AddBetween(int from, int to, bool mayMove, std::vector<int>& between) const {
  const int middle = FindMiddle(std::min(from, to), std::max(from, to), mayMove);
  if (middle == CommonPlaces::kNone) return;
  AddBetween(from, middle, mayMove, between);
  between.push_back(middle);
  AddBetween(middle, to, mayMove, between);
}

// None where any point beside the side belongs to a surface of another height: it would be drawn across the
// hair between the two. A wall is as high as it is, and goes through all points that lie on its line.
int CommonLines::FindMiddle(int from, int to, bool mayMove) const {
  const CommonPlaces::Place &a = m_Places[from], &b = m_Places[to];
  const VRKMathVector2D way = b.position - a.position;
  const double length = way.Norm();
  const bool isOnSeam = a.isOnSeam && b.isOnSeam;
  // Whether the side leaves its line for it, distance from the middle, place.
  std::tuple nearest{true, VRKMathInfinite, CommonPlaces::kNone}, nearestOnSeam = nearest;
  bool isBesideOthers = false;
  m_OnLines.ForEachNear(a.position, b.position, m_Limits.farthest, [&](int number) {
    const CommonPlaces::Place& p = m_Places[number];
    const VRKMathVector2D toP = p.position - a.position;
    const double along = Dot(toP, way) / length, beside = std::abs(Cross(way, toP)) / length;
    if (number == from || number == to || !(std::min(along, length - along) > beside)) return;
    JoiningLimits::Reach reach = a.reach;
    reach.Add(b.reach);
    reach.Add(p.reach);
    if (beside > (mayMove || MayMove(from, to, number) ? reach.inPlan : m_Limits.near)) return;
    const double t = along / length;
    const HeightRange heights{std::lerp(a.heights.low, b.heights.low, t),
                              std::lerp(a.heights.high, b.heights.high, t)};
    const std::tuple found{beside > m_Limits.near, std::abs(along - length / 2), number};
    if (isOnSeam && beside <= m_Limits.near) nearestOnSeam = std::min(nearestOnSeam, found);
    if (heights.Touches(p.heights, std::max(m_Limits.inHeight, reach.inHeight)))
      nearest = std::min(nearest, found);
    else
      isBesideOthers = true;
  });
  return std::get<2>(isBesideOthers ? nearestOnSeam : std::min(nearest, nearestOnSeam));
}
