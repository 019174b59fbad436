#pragma once

#include <algorithm>
#include <span>
#include <vector>

#include "VRKPolyKDTree.h"

// Brings points that sample a curve, in any order, into the order in which they follow it, beginning at the
// largest gap. Points closer than 0.001 to another one, or farther from the next than twice the mean step in
// the order given, are dropped. Nothing changes when no two points are 0.001 apart.
void SortSectionsByProximity(std::vector<VRKMathPoint>& ioPoints);

// The rule behind it: from each point on to the nearest free one that does not lie behind. Points are
// numbered from 0 and borrowed.
class PointChains {
 public:
  // Points closer than the spacing to one of a chain are dropped.
  PointChains(std::span<const VRKMathPoint> points, double spacing);

  bool IsFree(int i) const { return m_IsFree[i]; }
  int CountFree() const { return static_cast<int>(std::ranges::count(m_IsFree, char{true})); }
  void Take(int i) { m_IsFree[i] = false; }  // no chain will pass it
  void TakeRepeated();  // of each free point in turn the nearest other one, when closer than the spacing

  // From a point on while the next one is nearer than `reach`; the first step may be of any length. Empty
  // when no other free point is the spacing away.
  std::vector<int> Follow(int start, double reach);
  std::vector<int> FollowBothWays(int start, double reach);
  // Joins the free points that go on beyond one end of a chain: the end that has the nearest one.
  void ExtendNearestEnd(std::vector<int>& chain, double reach);

  double GetLength(std::span<const int> chain) const;
  void OpenAtLargestGap(std::vector<int>& chain) const;  // turns it, taken as closed

 private:
  int FindNext(int from, const VRKMathVector& direction, double reach);
  void GoOn(std::vector<int>& chain, VRKMathVector direction, double reach);
  std::vector<int> JoinAtNearestEnds(std::vector<int> a, std::vector<int> b) const;
  VRKMathVector GetStep(int from, int to) const { return (m_Points[to] - m_Points[from]).Normalized(); }

  std::span<const VRKMathPoint> m_Points;
  double m_Spacing;
  std::vector<char> m_IsFree;
  VRKPolyKDTree m_Tree;
  std::vector<int> m_Near;  // memory of FindNext
};
