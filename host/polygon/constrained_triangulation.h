#pragma once

#include <array>
#include <span>
#include <vector>

#include "../math/vector.h"
#include "../system/status.h"

// Delaunay triangulation of a box around given points in which given bars are edges. Where bars cross, new
// vertices arise; a bar that passes a vertex within a small distance is led through it.
//
// Half-edges 2e and 2e + 1 are the two directions of edge e. Each names the vertex where it starts and the
// next half-edge of the triangle on its left, counter-clockwise. Edges keep their numbers when they are
// flipped. Inside, vertices 0 to 3 are the corners of the box, and point i is vertex i + 4; outside, vertices
// go by the number of their point, and new ones follow.
class ConstrainedTriangulation {
 public:
  struct Crossing {
    VRKMathPoint2D position;
    int bar, crossed;  // the one that was inserted later comes first
  };

  // Equal points become one vertex, the first one. Magnitudes up to 1e100.
  explicit ConstrainedTriangulation(std::span<const VRKMathPoint2D> points);

  // Bars are numbered from 0. Fails when they split each other without end.
  HRESULT InsertBar(int from, int to, int weight, int bar);
  // Calls f(corners, winding) for each triangle that the bars turn round: counter-clockwise counts as
  // positive.
  template <class F>
  void ForEachEnclosedTriangle(F&& f) const {
    const std::vector<int> windings = ComputeWindings();
    for (int h = 0; h < GetNbHalfEdges(); ++h) {
      if (windings[h] == 0 || m_Next[h] < h || Previous(h) < h) continue;
      f(std::array{m_Origin[h] - kFirst, Target(h) - kFirst, Apex(h) - kFirst}, windings[h]);
    }
  }
  const std::vector<Crossing>& GetCrossings() const { return m_Crossings; }  // the new vertices

 private:
  static constexpr int kFirst = 4;  // vertex of the first point
  // What holds an edge in place: bars, whose weights add up in the direction of the even half-edge.
  struct Hold {
    int bar = -1;  // that was laid along it last; −1 = free
    int sum = 0;
  };
  struct Piece {  // of a bar, still to be laid
    int from, to, weight, bar;
  };
  struct Place {
    enum { Inside, OnEdge, OnVertex } kind;
    int halfEdge;  // of the triangle; the edge; one that starts at the vertex
  };

  int GetNbHalfEdges() const { return static_cast<int>(m_Origin.size()); }
  int Target(int h) const { return m_Origin[h ^ 1]; }
  int Previous(int h) const { return m_Next[m_Next[h]]; }
  int Apex(int h) const { return m_Origin[Previous(h)]; }  // the corner across
  int TurnLeft(int h) const { return Previous(h) ^ 1; }    // next half-edge round the same start
  int Side(int a, int b, int c) const;                     // 1: c left of a→b
  void LinkTriangle(int h0, int h1, int h2);

  void MakeBox();
  std::vector<int> OrderAlongCurve() const;
  Place Locate(const VRKMathPoint2D& p, int start);
  void InsertVertex(int vertex, const Place& place);
  void Flip(int h);
  bool IsFlippedForDelaunay(int h) const;
  void RestoreDelaunay();

  int FindEdge(int a, int b) const;
  void LayPiece(const Piece& piece);
  bool CollectCrossed(const Piece& piece);
  int FindFirstCrossed(int a, int b) const;
  bool IsOnWay(int vertex, int a, int b) const;
  bool LeadThrough(const Piece& piece, int vertex);
  bool CrossBar(const Piece& piece, int crossed);
  bool CanBeSplitAt(int h, int vertex) const;
  Piece Release(int h);
  void FlipAway(int a, int b);
  std::vector<int> ComputeWindings() const;

  std::vector<VRKMathPoint2D> m_Points;  // by vertex
  std::vector<int> m_Representatives;    // by vertex: the first one at its place
  std::vector<int> m_Outgoing;           // by vertex: a half-edge that starts there
  std::vector<int> m_Origin, m_Next;     // by half-edge
  std::vector<Hold> m_Holds;             // by edge
  double m_Thickness = 0;                // ε: what is thinner counts as a line
  unsigned m_Random = 1;                 // for the walks to a point
  std::vector<int> m_Suspects;           // edges that may no longer be Delaunay
  std::vector<int> m_Crossed;            // by the piece that is being laid
  std::vector<Piece> m_Pieces;
  std::vector<Crossing> m_Crossings;
};
