#pragma once

#include <vector>

#include "joining/common_places.h"
#include "joining/point_tree.h"

// Search tree over some of the common places, as those at a border or a wall.
//
//   const PlaceTree atWalls(places, [&](int i) { return places[i].isAtWall; });
//   atWalls.ForEachNear(a, b, reach, [&](int place) { … });
class PlaceTree {
 public:
  template <class IsWanted>
  PlaceTree(const CommonPlaces& places, IsWanted&& isWanted)
      : m_Numbers(Pick(places, isWanted)), m_Tree(GetPositions(places, m_Numbers)) {}

  // Calls visit(place) for each one that lies within reach of a segment, and for some beside it.
  template <class Visit>
  void ForEachNear(const VRKMathPoint2D& a, const VRKMathPoint2D& b, double reach, Visit&& visit) const {
    m_Tree.ForEachNear(a, b, reach, [&](int point) { visit(m_Numbers[point]); });
  }

 private:
  template <class IsWanted>
  static std::vector<int> Pick(const CommonPlaces& places, IsWanted&& isWanted) {
    std::vector<int> numbers;
    for (int i = 0; i < places.GetCount(); ++i)
      if (isWanted(i)) numbers.push_back(i);
    return numbers;
  }
  static std::vector<VRKMathPoint2D> GetPositions(const CommonPlaces& places,
                                                  const std::vector<int>& numbers) {
    std::vector<VRKMathPoint2D> positions;
    for (const int i : numbers) positions.push_back(places[i].position);
    return positions;
  }

  std::vector<int> m_Numbers;  // of the places, by point of the tree
  PlanPointTree m_Tree;
};
