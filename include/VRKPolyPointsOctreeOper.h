#pragma once

#include <array>
#include <memory>
#include <span>
#include <vector>

#include "../host/math/plane.h"
#include "VRKPolyPointsOctree.h"

// Answers which points of a cloud lie together: the leaves of an octree, the leaves and points around one,
// the points near a plane.
//
//   VRKPolyPointsOctreeOper oper;
//   oper.BuildOctree(numbers, points, 100);
//   for (const VRKRawCollint& leaf : oper.GetAllLeaves()) …
//
// Points and leaves are numbered from 1; point p stands at points[p - 1]. The points must stay as they are
// while the operator is asked, their numbers only during the build. The first question about a leaf makes a
// table of all leaves; after it several threads may ask at the same time. Before a build, and for a point or
// leaf that does not exist, every question is answered with nothing.
class VRK_EXPORT VRKPolyPointsOctreeOper {
 public:
  // Leaf rule, see VRKPolyPointsOctree::Strategy.
  enum class Strategy { FewPointsAndMaxSize = 0, FewPointsOrMinSize = 1, MinSize = 2, FewPoints = 3 };

  void BuildOctree(std::span<const int> iPointNumbers, std::span<const VRKMathPoint> iCoords, int iMaxPoints);
  void BuildOctree(std::span<const int> iPointNumbers, std::span<const VRKMathPoint> iCoords,
                   double iMinSize);
  void BuildOctree(std::span<const int> iPointNumbers, std::span<const VRKMathPoint> iCoords, double iMinSize,
                   int iMaxPoints);
  void BuildOctree(std::span<const int> iPointNumbers, std::span<const VRKMathPoint> iCoords, double iMinSize,
                   int iMaxPoints, Strategy iStrategy);

  const VRKPolyPointsOctree* GetOctree() const { return _Octree.get(); }  // null before a build
  int GetOctreeHeight() const;
  // Edges of the smallest leaf and the root, seconds on the wall and of the processor, bytes. Untouched
  // before a build.
  void GetOctreeSpec(std::uint8_t& oHeight, std::uint64_t& oLeafCount, double& oMinSize, double& oMaxSize,
                     std::uint64_t& oMinPoints, std::uint64_t& oMaxPoints, double& oTime1, double& oTime2,
                     std::uint64_t& oMemory) const;

  // Entry k - 1 holds the points of leaf k. Valid until the next build.
  std::span<const VRKRawCollint> GetAllLeaves();
  void GetLeaf(int iPoint, int& oLeaf);              // 0 = none
  void GetLeaf(int iLeaf, VRKRawCollint& ioPoints);  // appends

  // The leaf itself, then the leaves across its six faces, or also across its edges and corners.
  void GetNeighborLeaf(int iLeaf, VRKRawCollint& oLeaves);
  void GetOneRingOfLeaf(int iLeaf, VRKRawCollint& oLeaves);

  // Append the points of a point's leaf; of that leaf and the cubes around it, a large leaf once for every
  // direction in which it lies; of the seven cubes around the leaf on the side that a vector points to.
  void GetNeighborhood(int iPoint, VRKRawCollint& ioPoints) const;
  void GetOneRing(int iPoint, VRKRawCollint& ioPoints) const;
  void GetNeighborhood(int iPoint, const VRKMathVector& iToward, VRKRawCollint& ioPoints) const;

  // Append the points nearer to the plane than the tolerance; the second form asks another octree over the
  // same points.
  void GetPlanarSection(const VRKMathPlane& iPlane, double iTolerance, VRKRawCollint& ioPoints) const;
  void GetPlanarSection(const VRKMathPlane& iPlane, const VRKPolyPointsOctree& iOctree, double iTolerance,
                        VRKRawCollint& ioPoints) const;

  // Edges of the cubes at a depth (1 = the root), and of the leaves above it, for display.
  using Segment = std::array<VRKMathPoint, 2>;
  std::vector<Segment> DrawOctree(int iDepth) const;

 private:
  void UpdateNeighbour();
  bool HasPoint(int point) const { return _Octree && point >= 1 && point <= std::ssize(_Coords); }
  void GetLeavesAround(int leaf, int directions, VRKRawCollint& leaves);
  void GetPlanarSection(const VRKPolyPointsOctree::NodeWalker& walker, const VRKMathPlane& plane,
                        double tolerance, VRKRawCollint& points) const;

  std::span<const VRKMathPoint> _Coords;
  std::unique_ptr<VRKPolyPointsOctree> _Octree;
  VRKPolyPointsOctree::Strategy _Strategy{._LeafMaxPntCount = 32, ._LeafMinSize = 0.1f, ._Mode = 1};
  bool _LeafTableReady = false;
  std::vector<VRKRawCollint> _Leaves;  // by leaf number - 1
  std::vector<int> _PointLeaf;         // by point number - 1; 0 = in no leaf
  double _BuildTime1 = 0;              // seconds on the wall
  double _BuildTime2 = 0;              // seconds of the processor
};
