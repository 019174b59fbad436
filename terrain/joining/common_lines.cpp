#include "joining/common_lines.h"

#include <cmath>

namespace {

// Whether a side may leave its line for a point: where all fits, it stays.
bool MayMove(const CommonPlaces::Place& from, const CommonPlaces::Place& to,
             const CommonPlaces::Place& point) {
  return from.isAtMisfit || to.isAtMisfit || point.isAtMisfit ||
         (point.isAtOpenSide && point.IsOfOtherBodyThan(from) && point.IsOfOtherBodyThan(to));
}

}  // namespace

CommonLines::CommonLines(const CommonPlaces& places, const JoiningLimits& limits)
    : m_Places(places),
      m_Limits(limits),
      m_OnLines(places, [&](int i) { return !places.HasJoinedAnother(i) && places[i].MayBeOnLine(); }) {}

std::vector<int> CommonLines::GetBetween(int from, int to) const {
  std::vector<int> between;
  AddBetween(from, to, between);
  return between;
}

// The middle one first: each half then runs past half of the points.
void CommonLines::AddBetween(int from, int to, std::vector<int>& between) const {
  const int middle = FindMiddle(std::min(from, to), std::max(from, to));
  if (middle == CommonPlaces::kNone) return;
  AddBetween(from, middle, between);
  between.push_back(middle);
  AddBetween(middle, to, between);
}

// None where any point beside the side belongs to a surface of another height: it would be drawn across the
// hair between the two. A wall is as high as it is, and goes through all points that lie on its line.
int CommonLines::FindMiddle(int from, int to) const {
  const CommonPlaces::Place &a = m_Places[from], &b = m_Places[to];
  const VRKMathVector2D way = b.position - a.position;
  const double length = way.Norm();
  const bool isOnSeam = a.isOnSeam && b.isOnSeam;
  std::pair nearest{VRKMathInfinite, CommonPlaces::kNone},
      nearestOnSeam = nearest;  // distance from the middle, place
  bool isBesideOthers = false;
  m_OnLines.ForEachNear(a.position, b.position, m_Limits.farthest, [&](int number) {
    const CommonPlaces::Place& p = m_Places[number];
    const VRKMathVector2D toP = p.position - a.position;
    const double along = Dot(toP, way) / length, beside = std::abs(Cross(way, toP)) / length;
    if (number == from || number == to || !(std::min(along, length - along) > beside)) return;
    if (beside > (MayMove(a, b, p) ? m_Limits.farthest : m_Limits.near)) return;
    const double t = along / length;
    const HeightRange heights{std::lerp(a.heights.low, b.heights.low, t),
                              std::lerp(a.heights.high, b.heights.high, t)};
    const std::pair found{std::abs(along - length / 2), number};
    if (isOnSeam && beside <= m_Limits.near) nearestOnSeam = std::min(nearestOnSeam, found);
    if (heights.Touches(p.heights, m_Limits.inHeight))
      nearest = std::min(nearest, found);
    else
      isBesideOthers = true;
  });
  return isBesideOthers ? nearestOnSeam.second : std::min(nearest, nearestOnSeam).second;
}
