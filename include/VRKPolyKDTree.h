#pragma once

#include <array>
#include <span>
#include <vector>

#include "../host/math/vector.h"
#include "../host/system/export.h"

class VRKPolyNeighborsGraph;

// Finds the points of a cloud that lie nearest to a position, or within a distance of it.
//
//   VRKPolyKDTree tree;
//   tree.Build(points, 60);
//   std::vector<int> neighbors;
//   tree.FindKNearestNeighbors(points[7], 20, neighbors);
//
// Points are numbered from 0. The tree reads the caller's points, which must stay as they are while it is
// used, and keeps 32 bytes a point of its own. Building takes O(n log n) on all cores; a built tree may be
// searched from any number of threads. A point with a coordinate that is not a number is farther away than
// all others.
class VRK_EXPORT VRKPolyKDTree {
 public:
  // Replaces what was built before. A leaf holds at most iMaxPointsPerLeaf points (2 or more; 60 serves
  // well), or any number of points at one place.
  void Build(std::span<const VRKMathPoint> iPoints, int iMaxPointsPerLeaf);
  void Release();

  // The iMaxCount (1 or more) nearest points, in no order of distance; fewer only when the tree holds fewer.
  // The second form searches around point iIndex, which is always one of the results. A position that is not
  // a number has no neighbours, nor has any in an empty tree.
  void FindKNearestNeighbors(const VRKMathPoint& iPoint, int iMaxCount, std::vector<int>& oIndices) const;
  void FindKNearestNeighbors(int iIndex, int iMaxCount, std::vector<int>& oIndices) const;

  // Fills a graph with the iSize nearest points of every point, itself among them: several times as fast as
  // one search after the other. Points whose coordinates are not numbers have no neighbours and are none.
  void FindNeighborhoods(int iSize, VRKPolyNeighborsGraph& oGraph) const;

  // All points at a distance of at most iRadius, in no order of distance.
  void FindNeighborsInSphere(const VRKMathPoint& iPoint, double iRadius, std::vector<int>& oIndices) const;
  void FindNeighborsInSphere(int iIndex, double iRadius, std::vector<int>& oIndices) const;

  // The number of these points. Costs no more for a large sphere than for a small one.
  int CountNeighborsInSphere(const VRKMathPoint& iPoint, double iRadius) const;

  // The nearest other point, which may lie at the same place; -1 when there is none.
  void FindNearestNeighbor(int iIndex, int& oIndex) const;

 private:
  // An inner node parts its points at the middle of their box, a point on the middle going right.
  struct alignas(64) Node {
    std::array<double, 3> _Low{}, _High{};  // box of the points
    int _First = 0;     // leaf: first position in _Indices; inner node: left child, the right one follows
    int _Count = 0;     // leaf: number of points
    int _Axis = -1;     // inner node: 0 … 2; leaf: -1
    int _NbPlaced = 0;  // points whose coordinates are numbers

    bool IsLeaf() const { return _Axis < 0; }
    double GetSplit() const { return (_Low[_Axis] + _High[_Axis]) * 0.5; }
    double GetSquareDistanceTo(const std::array<double, 3>& position) const;
    double GetLargestSquareDistanceTo(const std::array<double, 3>& position) const;
  };
  struct NumberedPoint;
  struct Surroundings;

  static int DivideNode(Node& node, std::span<NumberedPoint> points, int maxPointsPerLeaf);
  void FillLeaf(const Node& leaf, std::span<const NumberedPoint> points);
  const double* GetLeafCoords(const Node& leaf) const {
    return _LeafCoords.data() + 3 * static_cast<std::size_t>(leaf._First);
  }
  void FindKNearest(const VRKMathPoint& iPoint, int iSelf, int iMaxCount, std::vector<int>& oIndices) const;
  template <class VisitLeaf>
  void Search(const std::array<double, 3>& position, const double& squareReach, VisitLeaf&& visitLeaf) const;
  Surroundings FindSurroundings(const Node& leaf, double squareReach) const;
  void FindNeighborhoodsOfLeaf(const Node& leaf, VRKPolyNeighborsGraph& graph) const;

  std::span<const VRKMathPoint> _Coords;  // the caller's points
  std::vector<int> _Indices;              // point numbers, leaf by leaf
  std::vector<double> _LeafCoords;        // their coordinates: per leaf all x, then all y, then all z
  std::vector<Node> _Nodes;               // level by level from the root; empty when there is no point
  int _Height = 0;                        // number of levels
};
