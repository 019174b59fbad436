#pragma once

#include <vector>

#include "joining/common_places.h"
#include "joining/place_tree.h"

// Pieces divide a common line in their own ways, and rounding lays the points of one a hair beside the line
// of the other. A side that runs past a point of a border or a wall goes through it here. That depends on its
// two ends only, so that all that stands on one line is divided alike.
class CommonLines {
 public:
  CommonLines(const CommonPlaces& places, const JoiningLimits& limits);  // borrowed

  // The places between the ends of a side, in its order.
  std::vector<int> GetBetween(int from, int to) const;

 private:
  // `mayMove`: the side that is divided ends at a misfit, so its parts may leave their line for any point.
  void AddBetween(int from, int to, bool mayMove, std::vector<int>& between) const;
  int FindMiddle(int from, int to, bool mayMove) const;
  bool MayMove(int from, int to, int point) const;

  const CommonPlaces& m_Places;
  const JoiningLimits& m_Limits;
  const PlaceTree m_OnLines;
};
