#pragma once

#include <vector>

#include "joining/height_range.h"
#include "joining/limits.h"
#include "joining/piece.h"
#include "system/hash_table.h"

// Where the vertices of all pieces stand, seen from above. Each tile of a raster counts its places from its
// own corner, and files hold few digits: on common borders points that are one lie a little apart, and share
// a place here. Surfaces of different heights that were drawn a hair apart keep that hair.
class CommonPlaces {
 public:
  struct Place {
    double x, y;
    HeightRange heights;  // of what stands there, as the foot and the top of a wall, also of another piece
    int piece;            // the first one there
    int formerInCell;     // the last place before it in the same cell, or none
    int first;            // the place that it has joined, or itself; none until that is known
    bool isAtBorder{};    // of that piece
    bool isAtWall{};
    bool isBesideSide{};  // of its own triangle, which is narrower than the reach
    bool isOnSeam{};      // or at a wall: lines may go through it whatever its height

    VRKMathPoint2D GetPosition() const { return {x, y}; }
    double DistanceTo(double toX, double toY) const { return std::hypot(toX - x, toY - y); }
    double DistanceTo(const Place& other) const { return DistanceTo(other.x, other.y); }
  };

  CommonPlaces(const std::vector<TerrainPiece>& pieces, const JoiningLimits& limits);

  int GetCount() const { return static_cast<int>(m_Places.size()); }
  const Place& operator[](int number) const { return m_Places[number]; }
  bool HasJoinedAnother(int number) const { return m_Places[number].first != number; }
  int Get(int piece, int vertex) const {  // −1 for a vertex that no triangle uses
    const int number = m_Numbers[piece][vertex];
    return number >= 0 ? m_Places[number].first : number;
  }

 private:
  using Cell = std::array<double, 2>;
  struct BesideWall;

  Cell GetCell(double x, double y) const;
  template <class Visit>
  void ForEachNear(double x, double y, Visit&& visit) const;
  int FindLastIn(const Cell& cell) const;

  void AddPlaces(int piece);
  int AddPoint(int piece, const VRKMathPoint& p);

  void AddHeightsOfWalls();
  std::vector<BesideWall> FindPlacesBesideWalls() const;

  void JoinPlaces();
  int FindFirst(int place) const;
  bool IsCornerBetween(int from, int to) const;
  bool AreOne(int i, int k) const;

  const std::vector<TerrainPiece>& m_Pieces;
  const JoiningLimits m_Limits;
  std::vector<std::vector<int>> m_Numbers;  // by piece and vertex: its place
  std::vector<Place> m_Places;
  VRKHTable_K_D<Cell, int> m_LastInCell;
};
