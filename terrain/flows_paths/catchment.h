#pragma once

#include "blocks/water_parting.h"
#include "system/hash_table.h"

// The ground whose water runs through a place: a vertex, or a point on an edge. "Does this water run through
// it?" is asked of the water on both sides of the ways up; where the answers differ, the border of the ground
// runs.
class Catchment {
 public:
  using Path_t = std::vector<PathElem>;

  // Both are kept; they know the same terrain.
  Catchment(const VRKPolyDropPathOnTerrainOperatorImpl& drop, const WaterParting& parting,
            const PathPoint& place);

  bool Takes(const WaterParting::Arrival_t& water);
  bool TakesFrom(int vertex);  // the vertex's own water
  // Lines that divide a part of the terrain into ground that drains to the place and ground that does not.
  // The part is given by its saddles, those on the border included, and by the test for its vertices.
  std::vector<Path_t> FindBorder(const std::vector<int>& saddles,
                                 const std::function<bool(int vertex)>& isInPart);

 private:
  static constexpr int kAscending = VRKPolyDropPathOnTerrainOperator::kAscending;

  class Border;

  bool JoinsAbove(const WaterParting::Arrival_t& water) const;

  const VRKPolyDropPathOnTerrainOperatorImpl& m_Drop;
  const WaterParting& m_Parting;
  const PathPoint m_Place;
  std::pair<int, int> m_Edge{-1, -1};  // of a place on one
  VRKHTable_K_D<int, bool> m_Answers;  // of TakesFrom, by vertex
};
