/*
 * Puts scattered points in order along a curve by walking from each to the nearest free one that
 * does not lie behind. All walks share the flags in m_IsFree: a point once taken or dropped is not
 * reached again, so the order of calls shapes the result. FindNext chooses a step with the tree,
 * GoOn repeats it, and Follow starts it at a given point. SortSectionsByProximity runs the whole
 * sequence, from dropping repeats to opening the chain at its widest gap.
 */
#include "fillet_sections/point_chain.h"

#include <algorithm>
#include <cmath>

PointChains::PointChains(std::span<const VRKMathPoint> points, double spacing)
    : m_Points(points), m_Spacing(spacing), m_IsFree(points.size(), true) {
  m_Tree.Build(points, 10);
}

// Each free point takes one neighbour at most and stays free itself, until a later one takes it.
// At 0, 0.4 and 0.8 with spacing 1, the first takes the second, then the third takes the first,
// and the third remains.
void PointChains::TakeRepeated() {
  for (int i = 0; i < std::ssize(m_Points); ++i) {
    if (!m_IsFree[i]) continue;
    m_Tree.FindNeighborsInSphere(i, m_Spacing, m_Near);
    std::sort(m_Near.begin(), m_Near.end());  // of equally near points the first
    int nearest = -1;
    double best = m_Spacing;
    for (const int j : m_Near) {
      const double distance = m_Points[i].DistanceTo(m_Points[j]);
      if (j == i || !m_IsFree[j] || distance >= best) continue;
      best = distance;
      nearest = j;
    }
    if (nearest >= 0) Take(nearest);
  }
}

// The nearest free point within reach and at most 130 degrees off the direction; of equally near ones the
// first. Takes those on its way that are closer than the spacing.
int PointChains::FindNext(int from, const VRKMathVector& direction, double reach) {
  static const double smallestCosine = std::cos(130 / VRKRadianToDegree);
  const int count = static_cast<int>(m_Points.size());
  // Asks for 8 neighbours, then 32, 128 and so on up to all points, since the nearest may all be
  // taken or lie behind.
  for (int wanted = std::min(8, count);; wanted = std::min(4 * wanted, count)) {
    m_Tree.FindKNearestNeighbors(from, wanted, m_Near);
    int next = -1;
    double best = reach, farthest = 0;
    for (const int j : m_Near) {
      const VRKMathVector step = m_Points[j] - m_Points[from];
      const double distance = step.Norm();
      farthest = std::max(farthest, distance);
      // Comes before the test for free points, so that a step is never shorter than the spacing.
      if (distance < m_Spacing) Take(j);
      // A point exactly at the reach is too far, as next is still −1 then. Among equals the lower
      // number wins, whatever order the tree returns.
      if (!m_IsFree[j] || distance > best || (distance == best && (next < 0 || next < j))) continue;
      // The cosine of 130 degrees is negative, so a zero direction lets every point pass and a
      // first step may go any way.
      if (Dot(direction, step) < smallestCosine * distance) continue;
      best = distance;
      next = j;
    }
    if (wanted == count || best < farthest) return next;  // all that lies nearer has been seen
  }
}

void PointChains::GoOn(std::vector<int>& chain, VRKMathVector direction, double reach) {
  for (int next = FindNext(chain.back(), direction, reach); next >= 0;
       next = FindNext(chain.back(), direction, reach)) {
    // The angle is measured from one step to the next, so a chain can follow a full circle.
    direction = GetStep(chain.back(), next);
    chain.push_back(next);
    Take(next);
  }
}

std::vector<int> PointChains::Follow(int start, double reach) {
  Take(start);
  const int next = FindNext(start, {}, VRKMathInfinite);
  if (next < 0) return {};
  Take(next);
  std::vector<int> chain{start, next};
  GoOn(chain, GetStep(start, next), reach);
  return chain;
}

std::vector<int> PointChains::FollowBothWays(int start, double reach) {
  // The second walk finds only what the first has left. Both begin with the start, so one copy of
  // it is dropped.
  std::vector<int> onward = Follow(start, reach), back = Follow(start, reach);
  if (!back.empty()) back.erase(back.begin());
  return JoinAtNearestEnds(std::move(onward), std::move(back));
}

void PointChains::ExtendNearestEnd(std::vector<int>& chain, double reach) {
  const auto findNearest = [&](int end) {
    int nearest = -1;
    double best = VRKMathInfinite;
    for (int j = 0; j < std::ssize(m_Points); ++j) {
      if (!m_IsFree[j]) continue;
      const double distance = m_Points[end].DistanceTo(m_Points[j]);
      if (distance < m_Spacing || distance >= best) continue;
      best = distance;
      nearest = j;
    }
    return std::pair{best, nearest};
  };
  const auto [beforeFirst, first] = findNearest(chain.front());
  const auto [afterLast, last] = findNearest(chain.back());
  if (first < 0 && last < 0) return;
  const bool isAtLast = afterLast <= beforeFirst;
  // GoOn only appends, so a chain that grows at its front is turned round for it and turned back
  // afterwards.
  if (!isAtLast) std::reverse(chain.begin(), chain.end());
  const VRKMathVector direction = GetStep(chain.back(), isAtLast ? last : first);
  chain.push_back(isAtLast ? last : first);
  Take(chain.back());
  GoOn(chain, direction, reach);
  if (!isAtLast) std::reverse(chain.begin(), chain.end());
}

double PointChains::GetLength(std::span<const int> chain) const {
  double length = 0;
  for (std::size_t i = 1; i < chain.size(); ++i)
    length += m_Points[chain[i - 1]].DistanceTo(m_Points[chain[i]]);
  return length;
}

std::vector<int> PointChains::JoinAtNearestEnds(std::vector<int> a, std::vector<int> b) const {
  if (a.empty() || b.empty()) return a.empty() ? b : a;
  const auto square = [&](int i, int j) { return m_Points[i].SquareDistanceTo(m_Points[j]); };
  const std::array<double, 4> gaps{square(a.front(), b.front()), square(a.front(), b.back()),
                                   square(a.back(), b.front()), square(a.back(), b.back())};
  const auto nearest = std::min_element(gaps.begin(), gaps.end()) - gaps.begin();
  // At 0 and 3 ends of the same kind meet, so b is turned; below 2 the join is at the front of a,
  // so b goes first. With a at 5, 6 and b at 4, 3, gap 0 is smallest and the result is 3, 4, 5, 6.
  if (nearest == 0 || nearest == 3) std::reverse(b.begin(), b.end());
  if (nearest < 2) std::swap(a, b);
  a.insert(a.end(), b.begin(), b.end());
  return a;
}

void PointChains::OpenAtLargestGap(std::vector<int>& chain) const {
  double largest = 0;
  std::size_t first = 0;
  for (std::size_t i = 1; i <= chain.size(); ++i) {
    // The last round wraps to 0 and measures the gap that closes the chain; if that is the
    // largest, nothing moves.
    const std::size_t next = i % chain.size();
    const double gap = m_Points[chain[i - 1]].SquareDistanceTo(m_Points[chain[next]]);
    if (gap <= largest) continue;
    largest = gap;
    first = next;
  }
  std::rotate(chain.begin(), chain.begin() + static_cast<std::ptrdiff_t>(first), chain.end());
}

void SortSectionsByProximity(std::vector<VRKMathPoint>& ioPoints) {
  if (ioPoints.empty()) return;
  PointChains chains(ioPoints, 0.001);
  chains.TakeRepeated();
  std::vector<int> kept;
  for (int i = 0; i < std::ssize(ioPoints); ++i)
    if (chains.IsFree(i)) kept.push_back(i);
  // Measured in the order given, so input that jumps about lengthens the reach. Points at 0, 1, 2
  // and 3 give 3 / 4 = 0.75 and a reach of 1.5. There is at least one point in kept, since only a
  // free point takes another.
  const double meanStep = chains.GetLength(kept) / static_cast<double>(kept.size());
  std::vector<int> order = chains.FollowBothWays(kept[0], 2 * meanStep);
  if (order.empty()) return;
  chains.OpenAtLargestGap(order);
  // The chains borrow ioPoints, so the new order is built aside and moved in after their last use.
  std::vector<VRKMathPoint> sorted;
  for (const int i : order) sorted.push_back(ioPoints[i]);
  ioPoints = std::move(sorted);
}
