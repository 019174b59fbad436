/*
 * Gathers the heights of surface points at the ends of walls, joins those that lie close together
 * at one place, and gives each such group one height. The constructor collects and sorts,
 * JoinLevels then shrinks the list in place, and Get searches the result, which ApplyTo writes
 * back to the points. Without walls the list stays empty and heights pass unchanged.
 */
#include "joining/wall_levels.h"

#include <algorithm>
#include <tuple>

WallLevels::WallLevels(const TerrainFaces& faces, const WallLines& walls, const CommonPlaces& places,
                       const JoiningLimits& limits)
    : m_Walls(walls) {
  if (walls.Get().empty()) return;
  std::vector<char> isSeen(faces.points.size());
  for (const TerrainFaces::Face& face : faces.faces)
    for (const int point : faces.GetCorners(face)) {
      const auto& [place, z] = faces.points[point];
      if (isSeen[point] == 0 && walls.HasEndAt(place)) m_Levels.push_back({place, z, point});
      isSeen[point] = 1;
    }
  std::ranges::sort(m_Levels, {}, [](const Level& l) { return std::tuple(l.place, l.height, l.point); });
  JoinLevels(places, limits.lastDigits);
}

void WallLevels::JoinLevels(const CommonPlaces& places, double lastDigits) {
  constexpr double kShareOfWall = 0.1;
  auto last = m_Levels.begin();  // behind those that are joined
  for (auto first = m_Levels.begin(); first != m_Levels.end();) {
    const auto end =
        std::find_if(first, m_Levels.end(), [&](const Level& l) { return l.place != first->place; });
    const double height = m_Walls.GetHeightAt(first->place);
    // With a reach of 0.5 and a wall 2 high, heights within 0.2 are one. A mere seam has height 0
    // and keeps the full reach.
    double apart = places[first->place].reach.inHeight;
    if (height > lastDigits) apart = std::min(apart, kShareOfWall * height);
    // A group is measured from its lowest height, not from neighbour to neighbour: with 0.2 apart,
    // 5.0, 5.15 and 5.3 give two groups. `last` may be `first`, so the range is read before the
    // entry is overwritten.
    for (auto next = first; first != end; first = next) {
      while (next != end && next->height <= first->height + apart) ++next;
      // What has no point there may lie a little higher or lower.
      const HeightRange range{first->height - apart / 2, std::prev(next)->height + apart / 2};
      *last = *std::ranges::min_element(first, next, {}, &Level::point);
      last++->range = range;
    }
  }
  m_Levels.erase(last, m_Levels.end());
}

double WallLevels::Get(int place, double z) const {
  const auto found = std::ranges::partition_point(
      m_Levels, [&](const Level& l) { return std::pair(l.place, l.range.high) < std::pair(place, z); });
  return found != m_Levels.end() && found->place == place && found->range.low <= z ? found->height : z;
}

void WallLevels::ApplyTo(TerrainFaces& faces) const {
  for (auto& [place, z] : faces.points)
    if (place >= 0 && m_Walls.HasEndAt(place)) z = Get(place, z);
}
