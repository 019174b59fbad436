/*
 * Chains directed bars into contours, where each bar needs a reverse leading back. Sorting by
 * first point, then second, lets the bars leaving a point be found by binary search as one run.
 */
#include <algorithm>

#include "VRKPolyP2D_UtilKTW.h"

using Bar = StructBarresOfFreeEdges;

int VRKPolyP2D_UtilKTW::CompareBarresOfFreeEdges(const Bar& a, const Bar& b) {
  if (a.first != b.first) return a.first < b.first ? -1 : 1;
  return a.second == b.second ? 0 : a.second < b.second ? -1 : 1;
}

// The bars must already be sorted by first point. Without a match it returns -1 and a count of 0.
int VRKPolyP2D_UtilKTW::FindPositionBarre(int iVertex, std::span<const Bar> iBars, int& oCount) {
  const auto [low, high] = std::ranges::equal_range(iBars, iVertex, {}, &Bar::first);
  oCount = static_cast<int>(high - low);
  return oCount > 0 ? static_cast<int>(low - iBars.begin()) : -1;
}

HRESULT VRKPolyP2D_UtilKTW::ComputeContourOnBarres(std::span<Bar> ioBars, VRKRawCollint& oVertices,
                                                   VRKRawCollint& oPositions) {
  oVertices.RemoveAll();
  oPositions.RemoveAll();
  for (Bar& bar : ioBars) bar.isVisited = false;  // by an earlier call
  std::sort(ioBars.begin(), ioBars.end(),
            [](const Bar& a, const Bar& b) { return CompareBarresOfFreeEdges(a, b) < 0; });
  const auto barsFrom = [&](int point) {
    int count = 0;
    const int first = FindPositionBarre(point, ioBars, count);
    return count > 0 ? ioBars.subspan(first, count) : std::span<Bar>();
  };
  const auto visit = [&](Bar& bar) {
    bar.isVisited = true;
    oVertices.Append(bar.second);
    oPositions.Append(bar.position);
  };
  // False when a bar has no reverse.
  const auto follow = [&](Bar* bar) {
    oVertices.Append(bar->first);
    while (bar) {
      visit(*bar);
      const std::span<Bar> onward = barsFrom(bar->second);
      const auto reverse = std::ranges::find(onward, bar->first, &Bar::second);
      if (reverse == onward.end()) return false;
      // Marking the reverse as well keeps the contour from running back along the same edge.
      reverse->isVisited = true;
      const auto next = std::ranges::find(onward, false, &Bar::isVisited);
      bar = next == onward.end() ? nullptr : &*next;
    }
    // Both lists grow equally: bars 1-2 and 2-3 at positions p and q give the vertices 1 2 3 -1
    // and the positions p q 0 -1.
    oVertices.Append(-1);
    oPositions.Append(0);
    oPositions.Append(-1);
    return true;
  };

  // Open lines go first, from a point that only one bar leaves; started midway, they would fall
  // into two contours. The second pass takes the loops that remain.
  for (const bool isOpen : {true, false})
    for (Bar& bar : ioBars)
      if (!bar.isVisited && (!isOpen || barsFrom(bar.first).size() == 1) && !follow(&bar))
        return Fail(153624);
  return S_OK;
}
