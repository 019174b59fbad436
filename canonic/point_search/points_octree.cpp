/*
 * Builds an octree over numbered points by reordering the numbers in place, so that each cube has
 * one contiguous stretch of them. InitBuild filters the numbers and fixes the root cube,
 * StartBuild splits it through BuildRec, with IsWhole deciding where to stop, and FinalizeBuild
 * drops the working data; they must run in this order. Point numbers start at 1, node sizes are
 * half edges, and an empty cube is a null pointer. BuildRec and CalcChildPos must choose the same
 * side of a centre, or cursors would miss points.
 */
#include "VRKPolyPointsOctree.h"

#include <algorithm>
#include <cmath>

namespace {

constexpr int kMaxLevel = std::numeric_limits<std::uint8_t>::max();  // the height is kept in 8 bits
// Fixed costs per node and per point, from which the memory figure is estimated rather than
// measured.
constexpr std::uint64_t kNodeMemory = 72;
constexpr std::uint64_t kPointMemory = 4;

constexpr std::array kAxes{&VRKMathPoint::x, &VRKMathPoint::y, &VRKMathPoint::z};

// Also true for two coordinates that are not numbers.
bool IsSameCoordinate(double a, double b) {
  return a == b || (std::isnan(a) && std::isnan(b));
}

// NaN differs from itself, so a plain comparison would see coinciding points with NaN as distinct
// and could split them down to kMaxLevel.
bool IsSamePlace(const VRKMathPoint& a, const VRKMathPoint& b) {
  return IsSameCoordinate(a.x, b.x) && IsSameCoordinate(a.y, b.y) && IsSameCoordinate(a.z, b.z);
}

}  // namespace

void VRKPolyPointsOctree::Info::UpdateWithNewBox() {
  _MemSize += kNodeMemory;
}

void VRKPolyPointsOctree::Info::UpdateWithNewLeaf(double iSize, int iLevel, int iPointCount) {
  if (iLevel > _Height) {
    _Height = static_cast<std::uint8_t>(iLevel);
    // Each level halves the size, so the deepest leaf is also the smallest, and the size changes
    // only when a new depth is reached.
    _MinSizeLeaf = iSize;
  }
  // std::min and std::max need both arguments of one type, here that of the counters.
  const std::uint64_t count = iPointCount;
  _LeafMinPntCount = std::min(_LeafMinPntCount, count);
  _LeafMaxPntCount = std::max(_LeafMaxPntCount, count);
  ++_LeafCount;
  _MemSize += kPointMemory * count + kNodeMemory;
}

VRKPolyPointsOctree::Info& VRKPolyPointsOctree::Info::operator+=(const Info& iOther) {
  _Height = std::max(_Height, iOther._Height);
  _LeafCount += iOther._LeafCount;
  _LeafMinPntCount = std::min(_LeafMinPntCount, iOther._LeafMinPntCount);
  _LeafMaxPntCount = std::max(_LeafMaxPntCount, iOther._LeafMaxPntCount);
  _MinSizeLeaf = std::min(_MinSizeLeaf, iOther._MinSizeLeaf);
  _MemSize += iOther._MemSize;
  return *this;
}

void VRKPolyPointsOctree::Build(std::span<const int> iPointNumbers, std::span<const VRKMathPoint> iCoords,
                                const Strategy& iStrategy) {
  InitBuild(iPointNumbers, iCoords, iStrategy);
  StartBuild();
  FinalizeBuild();
}

void VRKPolyPointsOctree::InitBuild(std::span<const int> iPointNumbers, std::span<const VRKMathPoint> iCoords,
                                    const Strategy& iStrategy) {
  RemoveRoot();
  _Info.Init();
  _Strategy = iStrategy;
  _Coords = iCoords;
  _PointNumbers.clear();
  // Numbers outside 1 to the size of iCoords are dropped, so the later steps can read
  // _Coords[point - 1] without a check. Repeated numbers stay.
  std::copy_if(iPointNumbers.begin(), iPointNumbers.end(), std::back_inserter(_PointNumbers),
               [&](int point) { return point >= 1 && point <= std::ssize(iCoords); });
  // Comes last, since it reads the strategy, the coordinates and the filtered numbers.
  CalcRootOriginAndSize();
}

void VRKPolyPointsOctree::StartBuild() {
  // The root is level 1, so a tree of one leaf has height 1. Without points the root is null.
  _Root = BuildRec(_RootOrigin, _RootSize, _PointNumbers, 1);
}

void VRKPolyPointsOctree::FinalizeBuild() {
  // IsWhole and BuildRec read these coordinates, so they can run only before this point.
  _Coords = {};
  _PointNumbers = {};
}

void VRKPolyPointsOctree::Load(const char*) {}

// The cube starts at the low corner of the points' box. Its edge is the smallest leaf size times a power of
// two, or the largest extent of the box when leaves may have any size. Coordinates from 1e15 on mark missing
// data, unless all are so large: beside them the places of the others are lost in the rounding of the cube.
void VRKPolyPointsOctree::CalcRootOriginAndSize() {
  constexpr double kSmallestMark = 1e15;
  VRKMathBox box, all;
  for (const int point : _PointNumbers) {
    const VRKMathPoint& p = _Coords[point - 1];
    // Points skipped here do not shape the cube but stay in _PointNumbers, so BuildRec still puts
    // them in a leaf.
    if (!p.IsFinite()) continue;
    all.AddInside(p);
    if (std::max({std::abs(p.x), std::abs(p.y), std::abs(p.z)}) < kSmallestMark) box.AddInside(p);
  }
  if (box.IsEmpty()) box = all;
  const VRKMathPoint low = box.GetLowLimit();
  const VRKMathVector extents = box.GetHighLimit() - low;
  const double extent = std::max({extents.x, extents.y, extents.z});
  double edge = _Strategy._LeafMinSize;
  // With a smallest size of 1 and an extent of 5, the edge grows 1, 2, 4, 8; _RootSize is then 4
  // and the centre lies 4 above the low corner on each axis.
  if (edge > 0)
    while (extent > edge) edge *= 2;
  else
    edge = extent;
  _RootSize = edge / 2;
  _RootOrigin = low + VRKMathVector{_RootSize, _RootSize, _RootSize};
}

// Decides whether a cube becomes a leaf. The numbers must not be empty, as atOnePlace reads the
// first one; BuildRec returns before the call in that case.
bool VRKPolyPointsOctree::IsWhole(std::span<const int> numbers, double size, int level) const {
  // Ends the splitting in every mode, as a deeper level would not fit the height.
  if (level >= kMaxLevel) return true;
  const auto atOnePlace = [&] {
    const VRKMathPoint& first = _Coords[numbers.front() - 1];
    return std::all_of(numbers.begin(), numbers.end(),
                       [&](int point) { return IsSamePlace(_Coords[point - 1], first); });
  };
  // The count comes first, as it can spare the pass over all points. Coinciding points form a leaf
  // even above the limit: five at one place with a limit of 2 stay together, since no split would
  // part them.
  const auto fewPoints = [&] { return std::ssize(numbers) <= _Strategy._LeafMaxPntCount || atOnePlace(); };
  switch (_Strategy._Mode) {
    case 0:
      return size < _Strategy._LeafMaxSize && fewPoints();
    case 1:
      return size <= _Strategy._LeafMinSize || fewPoints();
    case 2:
      // Without a positive smallest size, the cube is split until its points coincide; their
      // number plays no part.
      return size <= _Strategy._LeafMinSize || (_Strategy._LeafMinSize <= 0 && atOnePlace());
    case 3:
      return fewPoints();
    default:
      // An unknown mode does not split at all.
      return true;
  }
}

// Builds the node of a cube that holds the given points and reorders them; null when there are none.
std::unique_ptr<VRKPolyPointsOctree::Node> VRKPolyPointsOctree::BuildRec(const VRKMathPoint& origin,
                                                                         double size, std::span<int> numbers,
                                                                         int level) {
  if (numbers.empty()) return nullptr;
  if (IsWhole(numbers, size, level)) {
    _Info.UpdateWithNewLeaf(size, level, static_cast<int>(numbers.size()));
    return std::make_unique<LeafNode>(numbers);
  }
  // Brings the points below the centre to the front. The negated >= sends NaN to the low side, as
  // CalcChildPos does; a plain < would send it to the high side, where a walk would not look.
  const auto part = [&](int* first, int* last, int axis) {
    const auto coordinate = kAxes[axis];
    return std::partition(first, last,
                          [&](int point) { return !(_Coords[point - 1].*coordinate >= origin.*coordinate); });
  };
  // bounds[k] … bounds[k + 1] are the points of the child at position k.
  std::array<int*, NbPos + 1> bounds;
  bounds[0] = numbers.data();
  bounds[8] = numbers.data() + numbers.size();
  // Split by x, then each half by y and each quarter by z, to match the bits 4, 2 and 1 of a
  // position. If 3 of 5 points are low in x, bounds[4] lies 3 past the start and children 0 to 3
  // share those 3.
  bounds[4] = part(bounds[0], bounds[8], 0);
  for (const int half : {0, 4}) {
    bounds[half + 2] = part(bounds[half], bounds[half + 4], 1);
    for (const int quarter : {half, half + 2})
      bounds[quarter + 1] = part(bounds[quarter], bounds[quarter + 2], 2);
  }

  auto node = std::make_unique<InnerNode>();
  // Two equal bounds make an empty span, and thus a null child.
  for (Position position = 0; position < NbPos; ++position)
    node->SetChild(position, BuildRec(CalcChildOri(position, origin, size / 2), size / 2,
                                      {bounds[position], bounds[position + 1]}, level + 1));
  _Info.UpdateWithNewBox();
  return node;
}

// A point on a face of the cube counts as inside. A NaN coordinate never puts a point outside,
// because its comparison is false.
bool VRKPolyPointsOctree::OutOfRoot(const VRKMathPoint& iPoint) const {
  const VRKMathVector offset = iPoint - _RootOrigin;
  return std::abs(offset.x) > _RootSize || std::abs(offset.y) > _RootSize || std::abs(offset.z) > _RootSize;
}

bool VRKPolyPointsOctree::NoChild(const Node& iNode) {
  for (Position position = 0; position < NbPos; ++position)
    if (iNode.GetChild(position)) return false;
  return true;
}

// Writes oPosition only when the result is true.
bool VRKPolyPointsOctree::OnlyOneChild(const Node& iNode, Position& oPosition) {
  int count = 0;
  Position last = 0;
  for (Position position = 0; position < NbPos; ++position)
    if (iNode.GetChild(position)) {
      ++count;
      last = position;
    }
  if (count != 1) return false;
  oPosition = last;
  return true;
}

// Position 5 has the bits 4 and 1, so a centre at 0 and a child size of 2 give (2, -2, 2).
VRKMathPoint VRKPolyPointsOctree::CalcChildOri(Position iPosition, const VRKMathPoint& iOrigin,
                                               double iChildSize) {
  return iOrigin + VRKMathVector{iPosition & 4 ? iChildSize : -iChildSize,
                                 iPosition & 2 ? iChildSize : -iChildSize,
                                 iPosition & 1 ? iChildSize : -iChildSize};
}

// A point on a dividing plane belongs to the high side, as in the partition of BuildRec.
VRKPolyPointsOctree::Position VRKPolyPointsOctree::CalcChildPos(const VRKMathPoint& iPoint,
                                                                const VRKMathPoint& iOrigin) {
  return 4 * (iPoint.x >= iOrigin.x) + 2 * (iPoint.y >= iOrigin.y) + (iPoint.z >= iOrigin.z);
}

void VRKPolyPointsOctree::InnerNode::CollectPoints(VRKRawCollint& ioPoints) const {
  for (const auto& child : _Children)
    if (child) child->CollectPoints(ioPoints);
}

// The former child is destroyed with its subtree, so a cursor still standing in it would hold a
// dangling pointer.
bool VRKPolyPointsOctree::InnerNode::SetChild(Position iPosition, std::unique_ptr<Node> iChild) {
  _Children[iPosition] = std::move(iChild);
  return true;
}

// Places start at 1. As point numbers do too, 0 is free to mean that there is no such place.
int VRKPolyPointsOctree::LeafNode::GetPointNumber(int iPlace) const {
  return iPlace >= 1 && iPlace <= _Points.Size() ? _Points[iPlace] : 0;
}

// Changes the leaf alone; the counts in Info stay as the build left them.
bool VRKPolyPointsOctree::LeafNode::AddPoint(int iPoint) {
  _Points.Append(iPoint);
  return true;
}

bool VRKPolyPointsOctree::LeafNode::RemovePoint(int iPoint) {
  const int place = _Points.Locate(iPoint);
  if (place != 0) _Points.RemoveAt(place);
  return place != 0;
}

// Writes no more than fits and returns how many were written: 5 points with room for 3 give 3.
int VRKPolyPointsOctree::LeafNode::FillArray(std::span<int> oPoints) const {
  const int count = std::min<int>(_Points.Size(), static_cast<int>(oPoints.size()));
  std::copy_n(_Points.begin(), count, oPoints.begin());
  return count;
}
