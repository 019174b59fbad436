#pragma once

#include <vector>

#include "joining/height_range.h"
#include "joining/limits.h"
#include "joining/piece.h"
#include "system/hash_table.h"

// Where the vertices of all pieces stand, seen from above. Each tile of a raster counts its places from its
// own corner, and files hold few digits: on common borders points that are one lie a little apart, and share
// a place once it is joined (joined_places.h).
class CommonPlaces {
 public:
  static constexpr int kNone = -1;
  struct Place {
    VRKMathPoint2D position;
    int formerInCell;              // the last place before it in the same cell, or none
    int first;                     // the place that it has joined, or itself; none before, if others lie near
    int lastBody = kNone;          // of those whose points stand there, in m_Bodies
    JoiningLimits::Reach reach{};  // how far its points may lie off: of the coarsest piece
    HeightRange heights{};  // of what stands there, as the foot and the top of a wall, also of another piece
    bool isAtBorder{};      // of a body
    bool isAtWall{};
    bool isBesideSide{};  // of its own triangle, which is narrow
    bool isOnSeam{};      // or at a wall: lines may go through it whatever its height
    bool isAtOpenSide{};  // set in misfits.h
    bool isAtMisfit{};    // pieces, or parts of one, do not fit there: set in misfits.h and rounded_walls.h

    bool HasOthersNear() const { return first == kNone; }  // until places are joined
    bool MayBeOnLine() const { return isAtBorder || isOnSeam || isBesideSide; }
    double DistanceTo(const Place& other) const { return (other.position - position).Norm(); }
    bool IsWithinReachOf(const Place& other) const {
      return DistanceTo(other) <= std::max(reach.inPlan, other.reach.inPlan);
    }
  };

  CommonPlaces(const std::vector<TerrainPiece>& pieces, const JoiningLimits& limits);

  int GetCount() const { return static_cast<int>(m_Places.size()); }
  Place& operator[](int number) { return m_Places[number]; }
  const Place& operator[](int number) const { return m_Places[number]; }
  bool HasJoinedAnother(int number) const { return m_Places[number].first != number; }
  int GetOwn(int piece, int vertex) const { return m_Numbers[piece][vertex]; }  // before any were joined
  int Get(int piece, int vertex) const {  // none for a vertex that no triangle uses
    const int number = GetOwn(piece, vertex);
    return number != kNone ? m_Places[number].first : kNone;
  }

  bool HaveCommonBody(int number, int other) const;
  int GetOnlyBody(int number) const;       // none where points of several stand
  void JoinBodies(int number, int other);  // those of the other one stand there, too

  // Calls visit(number, distance) for the places that may be one with a point.
  template <class Visit>
  void ForEachNear(const VRKMathPoint2D& p, Visit&& visit) const {
    const Cell low = GetCell(p.x - m_Reach, p.y - m_Reach), high = GetCell(p.x + m_Reach, p.y + m_Reach);
    for (double column = low[0]; column <= high[0]; ++column)
      for (double row = low[1]; row <= high[1]; ++row)
        for (int i = FindLastIn({column, row}); i != kNone; i = m_Places[i].formerInCell)
          if (const double distance = (m_Places[i].position - p).Norm(); distance <= m_Reach)
            visit(i, distance);
  }

 private:
  using Cell = std::array<double, 2>;
  struct Body {
    int number, former;  // the one before it at the same place, or none
  };

  Cell GetCell(double x, double y) const {
    return {std::floor(m_CellsPerLength * x), std::floor(m_CellsPerLength * y)};
  }
  int FindLastIn(const Cell& cell) const {
    const int* last = m_LastInCell.Find(cell);
    return last ? *last : kNone;
  }
  void AddPiece(const TerrainPiece& piece, const JoiningLimits::Reach& reach);
  bool IsOfBody(const Place& place, int body) const;
  void AddBody(Place& place, int body);
  int AddPoint(const VRKMathPoint2D& p);

  const double m_LastDigits, m_Reach, m_CellsPerLength;
  std::vector<std::vector<int>> m_Numbers;  // by piece and vertex: its place
  std::vector<Place> m_Places;
  std::vector<Body> m_Bodies;
  VRKHTable_K_D<Cell, int> m_LastInCell;
};
