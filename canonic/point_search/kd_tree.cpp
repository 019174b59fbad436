/*
 * Sorts a cloud of points into a tree of boxes and finds the points nearest to a place or within a
 * radius of it. Build parts the points depth by depth and lays the coordinates of each leaf side
 * by side. The nearest and sphere searches go through Search, which hands them leaves within their
 * reach; counting walks the tree by itself, so that it can take whole boxes at once. Points with a
 * coordinate that is not finite stay in the tree as not-a-number, outside the boxes. On an empty
 * tree the searches find nothing.
 */
#include "VRKPolyKDTree.h"

#include <Eigen/Core>
#include <algorithm>
#include <cmath>
#include <cstddef>
#include <memory_resource>
#include <numeric>

#include "system/error.h"
#include "system/parallel.h"

namespace {

constexpr int kRightSide = 1;

// The side of a split that a coordinate belongs to: 0 left, 1 right.
int Classify(double value, double split) {
  // A value on the split goes right, as in DivideNode, where only smaller ones stay in front. With
  // a split of 3, 3.0 gives 1 and 2.9 gives 0.
  return split <= value ? kRightSide : 0;
}

std::array<double, 3> ToArray(const VRKMathPoint& p) {
  return {p.x, p.y, p.z};
}

struct Never {
  bool operator()() const { return false; }
};

// Calls visit(position in the leaf, square distance) for each point of a leaf, whose coordinates stand as all
// x, all y, all z. Blocks of distances first, so that the compiler makes vector instructions of them. Between
// two blocks it may end: any number of points can lie at one place.
template <class Visit, class IsDone = Never>
void VisitSquareDistances(const double* coords, int count, const std::array<double, 3>& position,
                          Visit&& visit, IsDone isDone = {}) {
  // isDone is asked once per block, so the rest of a block is still visited after the answer has
  // changed; visits must allow for that.
  constexpr int kBlock = 64;
  std::array<double, kBlock> squares;
  for (int first = 0; first < count && !isDone(); first += kBlock) {
    // The three runs are `count` long, however short the block: with 100 points and first = 64, x,
    // y and z start at 64, 164 and 264, and 36 points are left.
    const double* x = coords + first;
    const double* y = x + count;
    const double* z = y + count;
    const int size = std::min(kBlock, count - first);
    for (int i = 0; i < size; ++i) {
      const double dx = x[i] - position[0], dy = y[i] - position[1], dz = z[i] - position[2];
      squares[i] = dx * dx + dy * dy + dz * dz;
    }
    for (int i = 0; i < size; ++i) visit(first + i, squares[i]);
  }
}

}  // namespace

struct VRKPolyKDTree::NumberedPoint {
  std::array<double, 3> position;
  // The place in the points given to Build, which the searches give back.
  int number;
};

double VRKPolyKDTree::Node::GetSquareDistanceTo(const std::array<double, 3>& position) const {
  double square = 0;
  for (int axis = 0; axis < 3; ++axis) {
    // Zero between the two bounds, else the gap to the nearer one: bounds 0 and 2 with a position
    // at 5 give 3, which adds 9.
    const double outside = std::max({_Low[axis] - position[axis], position[axis] - _High[axis], 0.0});
    square += outside * outside;
  }
  return square;
}

double VRKPolyKDTree::Node::GetLargestSquareDistanceTo(const std::array<double, 3>& position) const {
  double square = 0;
  for (int axis = 0; axis < 3; ++axis) {
    // The distance to the farther bound, so that the sum belongs to the farthest corner of the
    // box. Bounds 0 and 1 with a position at 3 give 3.
    const double across = std::max(position[axis] - _Low[axis], _High[axis] - position[axis]);
    square += across * across;
  }
  return square;
}

// Finds the box of a node and, unless the node is a leaf, parts its points: those below the split come first.
// Gives back the number of these, 0 for a leaf.
int VRKPolyKDTree::DivideNode(Node& node, std::span<NumberedPoint> points, int maxPointsPerLeaf) {
  node._Low.fill(VRKMathInfinite);
  node._High.fill(-VRKMathInfinite);
  for (const NumberedPoint& point : points) {
    // Build makes all three coordinates not-a-number when one is not finite, so the first one
    // tells for the point.
    node._NbPlaced += !std::isnan(point.position[0]);
    for (int axis = 0; axis < 3; ++axis) {
      const double value = point.position[axis];
      // A comparison with not-a-number is false, so such a point leaves the bounds as they are.
      node._Low[axis] = value < node._Low[axis] ? value : node._Low[axis];
      node._High[axis] = value > node._High[axis] ? value : node._High[axis];
    }
  }
  if (std::ssize(points) <= maxPointsPerLeaf) return 0;

  node._Axis = 0;
  for (int axis = 1; axis < 3; ++axis)
    if (node._High[axis] - node._Low[axis] > node._High[node._Axis] - node._Low[node._Axis])
      node._Axis = axis;
  const int axis = node._Axis;
  const double split = node.GetSplit();
  std::size_t front = 0, back = points.size();
  // Points before `front` are below the split, those from `back` on are not. A point swapped in
  // from the back is still untested, so `front` stays then. Not-a-number fails the test and goes
  // to the back.
  while (front < back) {
    if (points[front].position[axis] < split)
      ++front;
    else
      std::swap(points[front], points[--back]);
  }
  // When one side is empty the split parts nothing. The node becomes a leaf however many points it
  // holds, as dividing it again would not end.
  if (front == 0 || front == points.size()) node._Axis = -1;  // all at one place
  return node.IsLeaf() ? 0 : static_cast<int>(front);
}

void VRKPolyKDTree::Build(std::span<const VRKMathPoint> iPoints, int iMaxPointsPerLeaf) {
  if (iMaxPointsPerLeaf < 2)
    VRKFatalError("AssertionFailed:iMaxPointsPerLeaf >= 2", "VRKPolyKDTree", __LINE__);
  Release();
  if (iPoints.empty()) return;
  _Coords = iPoints;
  const int count = static_cast<int>(iPoints.size());

  // The points move along with their numbers while they are parted: that reads memory in order.
  std::vector<NumberedPoint> points(iPoints.size());
  VRKParallelFor(0, count, [&](int i) {
    constexpr double nowhere = std::numeric_limits<double>::quiet_NaN();
    const VRKMathPoint& p = iPoints[i];
    points[i] = {p.IsFinite() ? ToArray(p) : std::array{nowhere, nowhere, nowhere}, i};
  });
  _Indices.resize(points.size());
  _LeafCoords.resize(3 * points.size());

  std::vector<int> leftCounts;
  _Nodes.push_back({._First = 0, ._Count = count});
  // `level` and `next` bound the nodes of one depth. When all of them are leaves no node is added,
  // the two meet and the loop ends; _Height is then the number of depths.
  for (std::size_t level = 0, next = 1; level < next; level = next, next = _Nodes.size(), ++_Height) {
    leftCounts.assign(next - level, 0);
    // Nodes of one depth have separate stretches of the points and of the leaf arrays, so they can
    // be worked on in parallel. Their children are added only afterwards, since growing _Nodes
    // here could move nodes in use.
    VRKParallelFor(0, static_cast<int>(next - level), [&](int i) {
      Node& node = _Nodes[level + i];
      const auto ofNode = std::span(points).subspan(node._First, node._Count);
      leftCounts[i] = DivideNode(node, ofNode, iMaxPointsPerLeaf);
      if (node.IsLeaf()) FillLeaf(node, ofNode);
    });
    for (std::size_t i = level; i < next; ++i) {
      if (_Nodes[i].IsLeaf()) continue;
      const int first = _Nodes[i]._First, left = leftCounts[i - level], right = _Nodes[i]._Count - left;
      // From here on _First of an inner node is the number of its left child, with the right one
      // next to it; in a leaf it stays the place of the first point. A node of 10 points from 20
      // on, 4 of them left, gets children (20, 4) and (24, 6).
      _Nodes[i]._First = static_cast<int>(_Nodes.size());
      _Nodes.push_back({._First = first, ._Count = left});
      _Nodes.push_back({._First = first + left, ._Count = right});
    }
  }
}

void VRKPolyKDTree::FillLeaf(const Node& leaf, std::span<const NumberedPoint> points) {
  // With _First = 10 and 4 points, x fills 30 to 33, y 34 to 37 and z 38 to 41.
  double* coords = _LeafCoords.data() + 3 * static_cast<std::size_t>(leaf._First);
  for (std::size_t i = 0; i < points.size(); ++i) {
    _Indices[leaf._First + i] = points[i].number;
    for (int axis = 0; axis < 3; ++axis) coords[axis * points.size() + i] = points[i].position[axis];
  }
}

void VRKPolyKDTree::Release() {
  _Coords = {};
  _Indices.clear();
  _LeafCoords.clear();
  _Nodes.clear();
  _Height = 0;
}

// Visits the leaves whose box comes within the square distance `squareReach`, which the visits may lower; the
// near side of a split before the far side.
template <class VisitLeaf>
void VRKPolyKDTree::Search(const std::array<double, 3>& position, const double& squareReach,
                           VisitLeaf&& visitLeaf) const {
  if (_Nodes.empty()) return;
  struct Pending {
    int node;
    double squareDistance;  // to the split that parts the node from the position
  };
  std::array<std::byte, 64 * sizeof(Pending)> storage;  // a deeper tree takes its stack from the heap
  std::pmr::monotonic_buffer_resource memory(storage.data(), storage.size());
  std::pmr::vector<Pending> pending(&memory);
  // Going down a depth takes one node off and puts two on, so _Height places are enough. Growing
  // would waste the buffer, which does not reuse places given back.
  pending.reserve(_Height);

  pending.push_back({0, 0.0});
  while (!pending.empty()) {
    const auto [number, squareDistance] = pending.back();
    pending.pop_back();
    // The reach is read anew at each turn, as visits may have lowered it since the node was put
    // on. Nodes exactly at the reach are still searched.
    if (squareDistance > squareReach) continue;
    const Node& node = _Nodes[number];
    if (node.GetSquareDistanceTo(position) > squareReach) continue;
    if (node.IsLeaf()) {
      visitLeaf(node);
      continue;
    }
    // The far side is at least as far off as the split: position 5 and split 3 give it 4. It is
    // put on first, so that the near side comes off first and can lower the reach before the far
    // side is tried.
    const double height = position[node._Axis] - node.GetSplit();
    const int side = Classify(position[node._Axis], node.GetSplit());
    pending.push_back({node._First + 1 - side, height * height});
    pending.push_back({node._First + side, squareDistance});
  }
}

void VRKPolyKDTree::FindKNearestNeighbors(const VRKMathPoint& iPoint, int iMaxCount,
                                          std::vector<int>& oIndices) const {
  FindKNearest(iPoint, -1, iMaxCount, oIndices);
}

// The result is not sorted by distance. A point given as iSelf counts among the iMaxCount and
// stands first; -1 means that the place is no point of the cloud.
void VRKPolyKDTree::FindKNearest(const VRKMathPoint& iPoint, int iSelf, int iMaxCount,
                                 std::vector<int>& oIndices) const {
  if (iMaxCount < 1) VRKFatalError("AssertionFailed:iMaxCount > 0", "VRKPolyKDTree", __LINE__);
  const std::size_t size = iPoint.IsFinite() ? std::min<std::size_t>(iMaxCount, _Indices.size()) : 0;
  oIndices.resize(size);
  if (size == 0) return;

  // The first points met fill the places; then each nearer point takes the place of the farthest one.
  std::array<std::byte, 64 * sizeof(double)> storage;
  std::pmr::monotonic_buffer_resource memory(storage.data(), storage.size());
  std::pmr::vector<double> squares(size, &memory);
  std::size_t found = 0, farthest = 0;
  double reach = VRKMathInfinite;
  // The reach is itself one of the squares, so the exact comparison finds it. With squares 4 and 9
  // it is 9; a point at square 1 takes that place and the reach falls to 4.
  const auto findFarthest = [&] {
    reach = Eigen::Map<const Eigen::ArrayXd>(squares.data(), size).maxCoeff();
    farthest = std::find(squares.begin(), squares.end(), reach) - squares.begin();
  };
  const auto isSelf = [&](int place) { return _Indices[place] == iSelf; };
  // The point itself has its place from the start: more points than places may lie where it does.
  if (iSelf >= 0) {
    // This zero is not pushed out, as a place is given up only for a smaller square.
    squares[found] = 0;
    oIndices[found] = iSelf;
    if (++found == size) findFarthest();
  }
  const auto position = ToArray(iPoint);
  Search(position, reach, [&](const Node& leaf) {
    VisitSquareDistances(
        GetLeafCoords(leaf), leaf._Count, position,
        [&](int i, double square) {
          if (found < size) {
            if (isSelf(leaf._First + i)) return;
            // Not-a-number would spoil the maximum. Stored as infinite, such a point gives way to
            // one at a finite distance.
            squares[found] = square < VRKMathInfinite ? square : VRKMathInfinite;  // also when not a number
            oIndices[found] = _Indices[leaf._First + i];
            if (++found == size) findFarthest();
          } else if (square < reach && !isSelf(leaf._First + i)) {
            squares[farthest] = square;
            oIndices[farthest] = _Indices[leaf._First + i];
            findFarthest();
          }
        },
        [&] { return reach == 0; });
  });
}

void VRKPolyKDTree::FindKNearestNeighbors(int iIndex, int iMaxCount, std::vector<int>& oIndices) const {
  if (_Coords.empty())
    oIndices.clear();
  else
    FindKNearest(_Coords[iIndex], iIndex, iMaxCount, oIndices);
}

void VRKPolyKDTree::FindNeighborsInSphere(const VRKMathPoint& iPoint, double iRadius,
                                          std::vector<int>& oIndices) const {
  oIndices.clear();
  // Written so that a radius that is not a number is refused, too. A radius of 0 passes and finds
  // the points exactly at the place.
  if (!iPoint.IsFinite() || !(iRadius >= 0)) return;
  const double reach = iRadius * iRadius;
  const auto position = ToArray(iPoint);
  Search(position, reach, [&](const Node& leaf) {
    VisitSquareDistances(GetLeafCoords(leaf), leaf._Count, position, [&](int i, double square) {
      if (square <= reach) oIndices.push_back(_Indices[leaf._First + i]);
    });
  });
}

// The point itself is among the results if its coordinates are finite.
void VRKPolyKDTree::FindNeighborsInSphere(int iIndex, double iRadius, std::vector<int>& oIndices) const {
  if (_Coords.empty())
    oIndices.clear();
  else
    FindNeighborsInSphere(_Coords[iIndex], iRadius, oIndices);
}

int VRKPolyKDTree::CountNeighborsInSphere(const VRKMathPoint& iPoint, double iRadius) const {
  if (_Nodes.empty() || !iPoint.IsFinite() || !(iRadius >= 0)) return 0;
  const double reach = iRadius * iRadius;
  const auto position = ToArray(iPoint);
  int count = 0;
  std::vector<int> pending{0};
  while (!pending.empty()) {
    const Node& node = _Nodes[pending.back()];
    pending.pop_back();
    if (node._NbPlaced == 0 || node.GetSquareDistanceTo(position) > reach) continue;
    // When even the farthest corner is within reach, the placed points count without a look at
    // each. A box from 0 to 1 on each axis, seen from its corner at 0 with radius 2, has 3 <= 4.
    if (node.GetLargestSquareDistanceTo(position) <= reach)
      count += node._NbPlaced;
    else if (node.IsLeaf())
      VisitSquareDistances(GetLeafCoords(node), node._Count, position,
                           [&](int, double square) { count += square <= reach; });
    else
      pending.insert(pending.end(), {node._First, node._First + 1});
  }
  return count;
}

void VRKPolyKDTree::FindNearestNeighbor(int iIndex, int& oIndex) const {
  // Stays -1 when no other point has finite coordinates.
  oIndex = -1;
  if (_Coords.empty() || !_Coords[iIndex].IsFinite()) return;
  double reach = VRKMathInfinite;
  const auto position = ToArray(_Coords[iIndex]);
  Search(position, reach, [&](const Node& leaf) {
    VisitSquareDistances(
        GetLeafCoords(leaf), leaf._Count, position,
        [&](int i, double square) {
          const int number = _Indices[leaf._First + i];
          // Of several equally near points the first one met stays. A copy at the same place
          // counts as a neighbour, and its 0 leaves nothing nearer to look for.
          if (square < reach && number != iIndex) {
            reach = square;
            oIndex = number;
          }
        },
        [&] { return reach == 0; });
  });
}
