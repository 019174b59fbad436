#pragma once

#include <vector>

#include "joining/common_lines.h"
#include "joining/common_places.h"
#include "joining/piece.h"
#include "system/hash_table.h"

// Where the triangles without width of all pieces stand in the plan: lines from one common place to the next.
class WallLines {
 public:
  struct Line {
    std::array<int, 2> places;           // increasing numbers
    std::array<HeightRange, 2> heights;  // empty along a mere seam
  };

  WallLines(const std::vector<TerrainPiece>& pieces, const CommonPlaces& places, const CommonLines& lines);

  const std::vector<Line>& Get() const { return m_Lines; }
  int Find(int place, int other) const {  // −1 when there is none between them
    return m_Numbers.Locate({std::min(place, other), std::max(place, other)}) - 1;
  }
  bool HasEndAt(int place) const { return m_HeightsAt[place] >= 0; }
  // Of the highest wall that ends there; 0 for mere seams, negative where there are none.
  double GetHeightAt(int place) const { return m_HeightsAt[place]; }

 private:
  void AddTriangle(const std::array<VRKMathPoint, 3>& corners, const std::array<int, 3>& atPlaces,
                   bool isWall, const CommonPlaces& places, const CommonLines& lines);
  void AddPart(int from, int to, const HeightRange& atFrom, const HeightRange& atTo);

  std::vector<Line> m_Lines;
  VRKHTable_K_D<std::array<int, 2>, int> m_Numbers;  // by places, + 1
  std::vector<double> m_HeightsAt;                   // by place
};
