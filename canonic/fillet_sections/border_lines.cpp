/*
 * Splits lines into segments and finds the one nearest to a point by searching a tree of their
 * middles in growing spheres.
 */
#include "fillet_sections/border_lines.h"

#include <algorithm>

BorderLines::BorderLines(std::span<const std::vector<VRKMathPoint>> lines, Ends ends) {
  for (const std::vector<VRKMathPoint>& line : lines)
    for (std::size_t i = 0; i < line.size(); ++i) {
      // A line of one point still gives a segment, of length zero.
      if (ends == Ends::Open && i > 0 && i + 1 == line.size()) break;
      m_Starts.push_back(line[i]);
      m_Ends.push_back(line[(i + 1) % line.size()]);
      m_Middles.push_back(Lerp(m_Starts.back(), m_Ends.back(), 0.5));
      m_LongestHalf = std::max(m_LongestHalf, m_Starts.back().DistanceTo(m_Ends.back()) / 2);
    }
  m_Tree.Build(m_Middles, 10);
}

// The middle of the nearest segment lies no farther away than the segment and half its length.
BorderLines::Closest BorderLines::GetClosest(const VRKMathPoint& p,
                                             const std::function<bool(int segment)>& isAdmitted) const {
  Closest closest;
  std::vector<int> near;
  m_Tree.FindKNearestNeighbors(p, 1, near);
  if (near.empty()) return closest;
  double reach = p.DistanceTo(m_Middles[near[0]]) + 2 * m_LongestHalf;
  // A segment not yet seen is farther than the reach less the longest half. With the nearest
  // middle at 3 and a half of 1, the reach is 5 and one round suffices unless segments are
  // refused.
  while (closest.distance + m_LongestHalf > reach || closest.distance == VRKMathInfinite) {
    m_Tree.FindNeighborsInSphere(p, reach, near);
    // Makes the lowest number win among equally near segments.
    std::sort(near.begin(), near.end());
    for (const int i : near) {
      if (isAdmitted && !isAdmitted(i)) continue;
      const VRKMathPoint point = ProjectOnSegment(p, m_Starts[i], m_Ends[i]);
      if (const double distance = p.DistanceTo(point); distance < closest.distance)
        closest = {distance, point, i};
    }
    // Stops when all segments were seen, or when doubling would leave the reach at 0.
    if (near.size() == m_Middles.size() || reach == 0) break;
    reach *= 2;
  }
  return closest;
}
