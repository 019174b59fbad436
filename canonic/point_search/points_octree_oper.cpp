/*
 * Answers questions about a point set through an octree: which points or leaves lie around a point
 * or leaf, which points are near a plane, and how the cubes look as line segments. BuildOctree
 * must run first and resets what was kept for the previous tree. Queries that start from a point
 * walk the tree with a cursor, while those about leaf numbers need tables that UpdateNeighbour
 * fills on first use. Leaf numbers start at 1, and 0 means no leaf.
 */
#include "VRKPolyPointsOctreeOper.h"

#include <algorithm>

#include "system/environment.h"
#include "system/hash_table.h"
#include "system/output.h"

namespace {

using Octree = VRKPolyPointsOctree;

// The octree's directions 0 to 5 are the faces, so a loop up to this limit leaves out edges and
// corners.
constexpr int kFaceDirections = 6;

// The seven directions on the side that a vector points to, by 4·[x > 0] + 2·[y > 0] + [z > 0]: the corner,
// the edges along x, y and z, the faces across z, y and x.
constexpr std::array<std::array<Octree::Direction, 7>, 8> kDirectionsToward{{
    {25, 8, 12, 16, 4, 2, 0},
    {24, 7, 11, 16, 5, 2, 0},
    {23, 9, 12, 15, 4, 3, 0},
    {22, 6, 11, 15, 5, 3, 0},
    {21, 8, 13, 17, 4, 2, 1},
    {20, 7, 10, 17, 5, 2, 1},
    {19, 9, 13, 14, 4, 3, 1},
    {18, 6, 10, 14, 5, 3, 1},
}};

// A zero component counts as the low side: (1, -2, 0) gives row 4, with corner 21 and faces 4, 2
// and 1.
const std::array<Octree::Direction, 7>& ConvertVectorToDir(const VRKMathVector& v) {
  return kDirectionsToward[4 * (v.x > 0) + 2 * (v.y > 0) + (v.z > 0)];
}

// Leaves are added depth first in order of position, and this order fixes their numbers.
void CollectLeaves(const Octree::Node* node, std::vector<VRKRawCollint>& leaves) {
  if (!node) return;
  if (node->IsLeaf()) {
    node->CollectPoints(leaves.emplace_back());
    return;
  }
  for (Octree::Position position = 0; position < Octree::NbPos; ++position)
    CollectLeaves(node->GetChild(position), leaves);
}

// Twelve edges; bit i of a corner's number tells that it lies on the low side of axis i.
void DrawCube(const VRKMathPoint& centre, double halfEdge,
              std::vector<VRKPolyPointsOctreeOper::Segment>& segments) {
  const auto getCorner = [&](int corner) {
    return centre + VRKMathVector{corner & 1 ? -halfEdge : halfEdge, corner & 2 ? -halfEdge : halfEdge,
                                  corner & 4 ? -halfEdge : halfEdge};
  };
  // Each edge runs from the corner without a bit to the one with it: 8 corners times 3 axes,
  // halved, make 12. Corner 7 has all bits set, so no edge starts there.
  for (int corner = 0; corner < 7; ++corner)
    for (const int bit : {1, 2, 4})
      if (!(corner & bit)) segments.push_back({getCorner(corner), getCorner(corner | bit)});
}

// The depth counts the levels still to go: 1 draws the cube itself, 2 its children instead. A leaf
// met earlier is drawn where it is, so no part of the tree above the chosen depth is lost.
void DrawRec(const Octree::NodeWalker& walker, int depth,
             std::vector<VRKPolyPointsOctreeOper::Segment>& segments) {
  if (depth <= 0 || !walker.CurNode()) return;
  if (depth == 1 || walker.CurNode()->IsLeaf()) {
    DrawCube(walker.GetOrigin(), walker.GetSize(), segments);
    return;
  }
  for (Octree::Position position = 0; position < Octree::NbPos; ++position)
    DrawRec(walker.GetChildRunner(position), depth - 1, segments);
}

}  // namespace

// The type of the last argument picks the overload: an int such as 10 limits the points in a leaf,
// a double such as 10.0 sets the smallest size.
void VRKPolyPointsOctreeOper::BuildOctree(std::span<const int> iPointNumbers,
                                          std::span<const VRKMathPoint> iCoords, int iMaxPoints) {
  BuildOctree(iPointNumbers, iCoords, 0.0, iMaxPoints, Strategy::FewPoints);
}

void VRKPolyPointsOctreeOper::BuildOctree(std::span<const int> iPointNumbers,
                                          std::span<const VRKMathPoint> iCoords, double iMinSize) {
  BuildOctree(iPointNumbers, iCoords, iMinSize, 0, Strategy::MinSize);
}

void VRKPolyPointsOctreeOper::BuildOctree(std::span<const int> iPointNumbers,
                                          std::span<const VRKMathPoint> iCoords, double iMinSize,
                                          int iMaxPoints) {
  BuildOctree(iPointNumbers, iCoords, iMinSize, iMaxPoints, Strategy::FewPointsOrMinSize);
}

void VRKPolyPointsOctreeOper::BuildOctree(std::span<const int> iPointNumbers,
                                          std::span<const VRKMathPoint> iCoords, double iMinSize,
                                          int iMaxPoints, Strategy iStrategy) {
  // With 0, CalcRootOriginAndSize takes the largest extent of the points as the root's edge
  // instead of doubling a smallest size.
  _Strategy._LeafMinSize = iStrategy == Strategy::FewPoints ? 0.0 : iMinSize;
  _Strategy._LeafMaxPntCount = iStrategy == Strategy::MinSize ? 0 : iMaxPoints;
  // IsWhole switches on this number, so the values of the enum and the cases there must agree.
  _Strategy._Mode = static_cast<int>(iStrategy);
  // The leaf tables belong to the former tree. UpdateNeighbour appends to _Leaves, so the list has
  // to be empty when it runs again.
  _LeafTableReady = false;
  _Leaves.clear();
  _PointLeaf.clear();
  _Coords = iCoords;
  _Octree = std::make_unique<Octree>();

  // Times the tree alone; the leaf tables are filled later and are not included.
  const VRKechTimer timer;
  _Octree->Build(iPointNumbers, iCoords, _Strategy);
  _BuildTime1 = timer.GetElapsed() / 1000;
  _BuildTime2 = timer.GetCPU() / 1000;
}

int VRKPolyPointsOctreeOper::GetOctreeHeight() const {
  return _Octree ? _Octree->GetInfo().Height() : 0;
}

void VRKPolyPointsOctreeOper::GetOctreeSpec(std::uint8_t& oHeight, std::uint64_t& oLeafCount,
                                            double& oMinSize, double& oMaxSize, std::uint64_t& oMinPoints,
                                            std::uint64_t& oMaxPoints, double& oTime1, double& oTime2,
                                            std::uint64_t& oMemory) const {
  // Without an octree the outputs keep the values the caller gave them.
  if (!_Octree) return;
  const Octree::Info& info = _Octree->GetInfo();
  oHeight = info.Height();
  oLeafCount = info.LeafCount();
  // The octree keeps half edges and the caller gets whole ones, so 4 is reported as 8.
  oMinSize = 2 * info.MinSizeLeaf();
  oMaxSize = 2 * _Octree->RootSize();
  oMinPoints = info.LeafMinPntCount();
  oMaxPoints = info.LeafMaxPntCount();
  oTime1 = _BuildTime1;
  oTime2 = _BuildTime2;
  oMemory = info.MemSize();
}

void VRKPolyPointsOctreeOper::UpdateNeighbour() {
  // The tables are filled once per tree; later calls return here until BuildOctree clears the
  // flag.
  if (_LeafTableReady || !_Octree) return;
  CollectLeaves(_Octree->Root(), _Leaves);
  _PointLeaf.assign(_Coords.size(), 0);
  // Entry 0 of _Leaves becomes leaf 1, which keeps 0 for points in no leaf, such as those whose
  // numbers were not given to the build.
  for (std::size_t leaf = 0; leaf < _Leaves.size(); ++leaf)
    for (const int point : _Leaves[leaf]) _PointLeaf[point - 1] = static_cast<int>(leaf) + 1;
  const auto nbMissing = std::count(_PointLeaf.begin(), _PointLeaf.end(), 0);
  if (nbMissing > 0) VRKHVMOutput::GetOut() << " Vertex non affecte " << nbMissing << "\n";
  _LeafTableReady = true;
}

std::span<const VRKRawCollint> VRKPolyPointsOctreeOper::GetAllLeaves() {
  UpdateNeighbour();
  return _Leaves;
}

void VRKPolyPointsOctreeOper::GetLeaf(int iPoint, int& oLeaf) {
  UpdateNeighbour();
  oLeaf = HasPoint(iPoint) ? _PointLeaf[iPoint - 1] : 0;
}

// Appends to ioPoints, whereas GetNeighborLeaf and GetOneRingOfLeaf clear their list first.
void VRKPolyPointsOctreeOper::GetLeaf(int iLeaf, VRKRawCollint& ioPoints) {
  UpdateNeighbour();
  if (iLeaf >= 1 && iLeaf <= std::ssize(_Leaves)) ioPoints.Append(_Leaves[iLeaf - 1]);
}

void VRKPolyPointsOctreeOper::GetNeighborLeaf(int iLeaf, VRKRawCollint& oLeaves) {
  GetLeavesAround(iLeaf, kFaceDirections, oLeaves);
}

void VRKPolyPointsOctreeOper::GetOneRingOfLeaf(int iLeaf, VRKRawCollint& oLeaves) {
  GetLeavesAround(iLeaf, Octree::NbDir, oLeaves);
}

void VRKPolyPointsOctreeOper::GetLeavesAround(int leaf, int directions, VRKRawCollint& leaves) {
  UpdateNeighbour();
  leaves.RemoveAll();
  // Also covers a missing octree: _Leaves is then empty, so the pointer is not used below.
  if (leaf < 1 || leaf > std::ssize(_Leaves)) return;
  Octree::BranchRunner runner(*_Octree);
  VRKRawCollint points;
  // The leaf's first point leads the runner back to the leaf. Its own points are collected first,
  // so the result starts with the leaf itself.
  runner.GoToLeaf(_Coords[_Leaves[leaf - 1][1] - 1], points);
  // A neighbour that is split further yields all its leaves, even those away from the shared side.
  for (Octree::Direction direction = 0; direction < directions; ++direction)
    runner.GetNeightPoints(direction, points);

  // A large leaf can be the neighbour in several directions, so each number is let through once:
  // points from leaves 3, 3, 5, 3 give 3, 5. The test against last spares the lookup within a run
  // of points from one leaf.
  VRKMapOfIntToInt met;
  int last = 0;  // the points come leaf by leaf
  for (const int point : points) {
    const int current = _PointLeaf[point - 1];
    if (current != last && met.Insert(current, 1)) leaves.Append(current);
    last = current;
  }
}

void VRKPolyPointsOctreeOper::GetNeighborhood(int iPoint, VRKRawCollint& ioPoints) const {
  if (!HasPoint(iPoint)) return;
  Octree::NodeWalker(*_Octree).GoToLeaf(_Coords[iPoint - 1], ioPoints);
}

// Nothing here removes repeats. For a leaf at position 4 of its father, directions 1, 10, 14 and
// 18 all lead into the father's neighbour across +x; if that is a single leaf, its points are
// collected four times.
void VRKPolyPointsOctreeOper::GetOneRing(int iPoint, VRKRawCollint& ioPoints) const {
  if (!HasPoint(iPoint)) return;
  Octree::BranchRunner runner(*_Octree);
  runner.GoToLeaf(_Coords[iPoint - 1], ioPoints);
  for (Octree::Direction direction = 0; direction < Octree::NbDir; ++direction)
    runner.GetNeightPoints(direction, ioPoints);
}

void VRKPolyPointsOctreeOper::GetNeighborhood(int iPoint, const VRKMathVector& iToward,
                                              VRKRawCollint& ioPoints) const {
  if (!HasPoint(iPoint)) return;
  Octree::BranchRunner runner(*_Octree);
  // Only places the runner; unlike in GetOneRing, the points of the leaf itself are not collected.
  runner.GoToLeaf(_Coords[iPoint - 1]);
  for (const Octree::Direction direction : ConvertVectorToDir(iToward))
    runner.GetNeightPoints(direction, ioPoints);
}

void VRKPolyPointsOctreeOper::GetPlanarSection(const VRKMathPlane& iPlane, double iTolerance,
                                               VRKRawCollint& ioPoints) const {
  if (_Octree) GetPlanarSection(iPlane, *_Octree, iTolerance, ioPoints);
}

// The tree comes from iOctree but the coordinates from this object, so the point numbers of both
// must refer to the same list.
void VRKPolyPointsOctreeOper::GetPlanarSection(const VRKMathPlane& iPlane, const VRKPolyPointsOctree& iOctree,
                                               double iTolerance, VRKRawCollint& ioPoints) const {
  GetPlanarSection(Octree::NodeWalker(iOctree), iPlane, iTolerance, ioPoints);
}

void VRKPolyPointsOctreeOper::GetPlanarSection(const Octree::NodeWalker& walker, const VRKMathPlane& plane,
                                               double tolerance, VRKRawCollint& points) const {
  const Octree::Node* node = walker.CurNode();
  // The box is widened by the tolerance, so a cube that the plane just misses is still searched.
  // Any other cube is dropped with its whole subtree.
  if (!node || !walker.GetBox(tolerance).IsIntersecting(plane)) return;
  if (node->IsLeaf()) {
    for (int place = 1; place <= node->GetPointCount(); ++place) {
      const int point = node->GetPointNumber(place);
      // HasPoint comes first because a tree passed in by the caller may hold numbers that this
      // object has no coordinates for.
      if (HasPoint(point) && plane.DistanceTo(_Coords[point - 1]) < tolerance) points.Append(point);
    }
    return;
  }
  for (Octree::Position position = 0; position < Octree::NbPos; ++position)
    GetPlanarSection(walker.GetChildRunner(position), plane, tolerance, points);
}

// A depth of 1 gives the 12 segments of the root cube; a depth of 0 or a missing octree gives an
// empty list.
std::vector<VRKPolyPointsOctreeOper::Segment> VRKPolyPointsOctreeOper::DrawOctree(int iDepth) const {
  std::vector<Segment> segments;
  if (_Octree) DrawRec(Octree::NodeWalker(*_Octree), iDepth, segments);
  return segments;
}
