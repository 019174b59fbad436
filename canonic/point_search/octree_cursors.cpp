/*
 * Moves cursors through the octree, each tracking a node with the centre and half edge of its
 * cube. The walker only goes down; NodeRunner adds the father and the position in it, which lets
 * the node be replaced; BranchRunner adds a stack of ancestors, so it can climb back. To find a
 * neighbour, the branch runner climbs by a level number alone, notes the way down, and then sends
 * a second cursor, the ghost, along it while the runner itself stays put.
 */
#include "VRKPolyPointsOctree.h"

void VRKPolyPointsOctree::NodeWalker::Init(Node* iNode, const VRKMathPoint& iOrigin, double iSize) {
  _Node = iNode;
  _Origin = iOrigin;
  _Size = iSize;
}

VRKMathBox VRKPolyPointsOctree::NodeWalker::GetBox(double iMargin) const {
  const double reach = _Size + iMargin;
  const VRKMathVector diagonal{reach, reach, reach};
  return {_Origin - diagonal, _Origin + diagonal};
}

bool VRKPolyPointsOctree::NodeWalker::GoToChild(Position iPosition) {
  if (!_Node || _Node->IsLeaf()) return false;
  // Halved first, since CalcChildOri expects the child's half edge: from centre 0 and size 4, the
  // child at position 4 gets size 2 and centre (2, -2, -2).
  _Size /= 2;
  _Origin = CalcChildOri(iPosition, _Origin, _Size);
  // Null for an empty child; the move still counts as done, and the next step down returns false.
  _Node = _Node->GetChild(iPosition);
  return true;
}

// The descent ends on a leaf or on an empty child, and only the leaf gives true.
bool VRKPolyPointsOctree::NodeWalker::GoToLeaf(const VRKMathPoint& iPoint) {
  while (GoToChild(iPoint)) {
  }
  return _Node != nullptr;
}

bool VRKPolyPointsOctree::NodeWalker::GoToLeaf(const VRKMathPoint& iPoint, VRKRawCollint& ioPoints) {
  if (!GoToLeaf(iPoint)) return false;
  _Node->CollectPoints(ioPoints);
  return true;
}

// On a leaf or a null node the copy does not move, so recursive callers test for both before they
// loop over the positions.
VRKPolyPointsOctree::NodeWalker VRKPolyPointsOctree::NodeWalker::GetChildRunner(Position iPosition) const {
  NodeWalker child(*this);
  child.GoToChild(iPosition);
  return child;
}

void VRKPolyPointsOctree::NodeRunner::Init(const VRKPolyPointsOctree& iOctree) {
  Init(iOctree.Root(), iOctree.RootOrigin(), iOctree.RootSize(), nullptr, 0);
}

void VRKPolyPointsOctree::NodeRunner::Init(Node* iNode, const VRKMathPoint& iOrigin, double iSize,
                                           Node* iFather, Position iPosition) {
  NodeWalker::Init(iNode, iOrigin, iSize);
  _Father = iFather;
  _Position = iPosition;
}

bool VRKPolyPointsOctree::NodeRunner::GoToChild(Position iPosition) {
  // Taken before the move, which overwrites the current node.
  Node* father = CurNode();
  if (!NodeWalker::GoToChild(iPosition)) return false;
  _Father = father;
  _Position = iPosition;
  return true;
}

VRKPolyPointsOctree::NodeRunner VRKPolyPointsOctree::NodeRunner::GetChildRunner(Position iPosition) const {
  NodeRunner child(*this);
  child.GoToChild(iPosition);
  return child;
}

void VRKPolyPointsOctree::NodeRunner::SetCurNodeInFather(std::unique_ptr<Node> iNode) {
  if (!_Father) return;
  // The raw pointer has to be read before the move empties iNode; from then on the father owns the
  // node.
  SetCurNode(iNode.get());
  _Father->SetChild(_Position, std::move(iNode));
}

bool VRKPolyPointsOctree::BranchRunner::GoToChild(Position iPosition) {
  // Holds the father's position in its own father, so that GoToFather can restore it.
  const Ancestor father{CurNode(), GetOrigin(), GetSize(), CurPosInFather()};
  if (!NodeRunner::GoToChild(iPosition)) return false;
  _Stack.push_back(father);
  return true;
}

bool VRKPolyPointsOctree::BranchRunner::GoToFather() {
  if (_Stack.empty()) return false;
  const Ancestor father = _Stack.back();
  _Stack.pop_back();
  // After the pop, the top of the stack is the grandfather, or there is none when the root is
  // reached.
  NodeRunner::Init(father.node, father.origin, father.size, _Stack.empty() ? nullptr : _Stack.back().node,
                   father.position);
  return true;
}

void VRKPolyPointsOctree::BranchRunner::GoToRoot() {
  while (GoToFather()) {
  }
}

bool VRKPolyPointsOctree::BranchRunner::GetNeightPoints(Direction iDirection, VRKRawCollint& ioPoints) {
  if (!GhostToNeighQuick(iDirection)) return false;
  _Ghost.CurNode()->CollectPoints(ioPoints);
  return true;
}

// Only the level changes during the climb, as the stack already holds each ancestor. A level equal
// to the depth means the current node, which is not on the stack.
void VRKPolyPointsOctree::BranchRunner::InitGhostAscend() {
  _GhostLevel = GetDepth();
}

bool VRKPolyPointsOctree::BranchRunner::GhostToFather() {
  if (_GhostLevel == 0) return false;
  --_GhostLevel;
  return true;
}

VRKPolyPointsOctree::Position VRKPolyPointsOctree::BranchRunner::GhostPosInFather() const {
  return _GhostLevel == GetDepth() ? CurPosInFather() : _Stack[_GhostLevel].position;
}

// Up until the neighbour lies inside the father reached. The way down to it is the mirrored way up, last step
// first.
bool VRKPolyPointsOctree::BranchRunner::GhostToNeighAscend(Direction iDirection, StackPosition& oPath) {
  oPath.clear();
  Direction direction = iDirection;
  // Going +x (direction 1) from position 4 inside a father at position 0: the first round notes 0
  // and leaves the father, the second notes 4 and stays in the grandfather. The path 0, 4 is then
  // read from the back.
  for (bool isInFather = false; !isInFather;) {
    const Position position = GhostPosInFather();
    oPath.push_back(NeighPos(position, direction));
    // The root has no father, so the neighbour would lie outside the octree.
    if (!GhostToFather()) return false;
    // Needs the direction of this level, so it comes before the update for the next one.
    isInFather = NeighType(position, direction) == 0;
    direction = FatherDir(position, direction);
  }
  return true;
}

void VRKPolyPointsOctree::BranchRunner::InitGhostDescent() {
  if (_GhostLevel == GetDepth())
    _Ghost.Init(*this);
  else
    _Ghost.Init(_Stack[_GhostLevel].node, _Stack[_GhostLevel].origin, _Stack[_GhostLevel].size);
}

// The way down may end early: at a leaf, the neighbour is a larger cube and the rest of the path
// stays unused; at an empty child, the node is null and the result false. If the whole path is
// walked, the ghost's cube is as large as the current one and may be split further.
bool VRKPolyPointsOctree::BranchRunner::GhostToNeighQuick(Direction iDirection) {
  InitGhostAscend();
  if (!GhostToNeighAscend(iDirection, _GhostPath)) return false;
  InitGhostDescent();
  while (!_GhostPath.empty() && _Ghost.GoToChild(_GhostPath.back())) _GhostPath.pop_back();
  return _Ghost.CurNode() != nullptr;
}
