#pragma once

#include <array>
#include <cstdint>
#include <limits>
#include <memory>
#include <span>
#include <vector>

#include "../host/math/box.h"
#include "../host/math/vector.h"
#include "../host/system/export.h"
#include "../host/system/raw_coll.h"

// Sorts numbered points into cubes: a cube around all of them is cut into eight children, and these again,
// until a leaf holds few enough points or is small enough. Three cursors move through the tree; the last one
// also finds the neighbour of a cube in 26 directions.
//
//   VRKPolyPointsOctree octree;
//   octree.Build(numbers, points, {._LeafMaxPntCount = 100, ._Mode = 3});
//   VRKPolyPointsOctree::BranchRunner runner(octree);
//   if (runner.GoToLeaf(points[6])) runner.GetNeightPoints(1, found);  // +x of point 7's leaf
//
// Points are numbered from 1. A size is always half the edge of a cube. Any number of cursors may read one
// tree at the same time; they end with the tree that they were made on.
class VRK_EXPORT VRKPolyPointsOctree {
 public:
  // A child's place in its father: 4 on the high side in x, plus 2 in y, plus 1 in z. A point on the centre
  // is on the high side.
  using Position = int;
  // 0 … 5: -x, +x, -y, +y, -z, +z; then the 12 directions across an edge and the 8 across a corner.
  using Direction = int;
  using Type = int;
  static constexpr int NbPos = 8;
  static constexpr int NbDir = 26;

  // For a step from a child's position in a direction: the neighbour's position in its own father, the number
  // of axes along which the step leaves the father, and the direction of the neighbour's father from the own
  // one.
  template <class Value>
  using Table = std::array<std::array<Value, NbPos>, NbDir>;
  static const Table<Position> TableNeighPos;
  static const Table<Type> TableNeighType;
  static const Table<Direction> TableFatherDir;
  static Position NeighPos(Position iPosition, Direction iDirection) {
    return TableNeighPos[iDirection][iPosition];
  }
  static Type NeighType(Position iPosition, Direction iDirection) {
    return TableNeighType[iDirection][iPosition];
  }
  static Direction FatherDir(Position iPosition, Direction iDirection) {
    return TableFatherDir[iDirection][iPosition];
  }

  // When a cube stays whole. _Mode: 0 few points and below the largest size, 1 few points or the smallest
  // size, 2 the smallest size, 3 few points, others always. Points at one place count as few.
  struct Strategy {
    int _LeafMaxPntCount = 32;
    double _LeafMinSize = 32.0;
    double _LeafMaxSize = VRKMathInfinite;
    int _Mode = 2;
  };

  // Statistics of a build.
  class VRK_EXPORT Info {
   public:
    void Init() { *this = {}; }
    std::uint8_t Height() const { return _Height; }  // number of levels
    std::uint64_t LeafCount() const { return _LeafCount; }
    std::uint64_t LeafMinPntCount() const { return _LeafMinPntCount; }
    std::uint64_t LeafMaxPntCount() const { return _LeafMaxPntCount; }
    double MinSizeLeaf() const { return _MinSizeLeaf; }  // of the deepest leaves
    std::uint64_t MemSize() const { return _MemSize; }   // bytes: 72 a node and 4 a point
    void SetHeight(std::uint8_t iHeight) { _Height = iHeight; }
    void SetLeafCount(std::uint64_t iCount) { _LeafCount = iCount; }
    void SetLeafMinPntCount(std::uint64_t iCount) { _LeafMinPntCount = iCount; }
    void SetLeafMaxPntCount(std::uint64_t iCount) { _LeafMaxPntCount = iCount; }
    void SetMinSizeLeaf(double iSize) { _MinSizeLeaf = iSize; }
    void SetMemSize(std::uint64_t iSize) { _MemSize = iSize; }
    void IncLeafCount(std::uint64_t iCount) { _LeafCount += iCount; }
    void IncMemSize(std::uint64_t iSize) { _MemSize += iSize; }
    void UpdateWithNewBox();
    void UpdateWithNewLeaf(double iSize, int iLevel, int iPointCount);
    Info& operator+=(const Info& iOther);
    friend Info operator+(Info a, const Info& b) { return a += b; }

   private:
    std::uint8_t _Height = 0;
    std::uint64_t _LeafCount = 0;
    std::uint64_t _LeafMinPntCount = std::numeric_limits<std::uint64_t>::max();
    std::uint64_t _LeafMaxPntCount = 0;
    double _MinSizeLeaf = VRKMathInfinite;
    std::uint64_t _MemSize = 0;
  };

  // What a node cannot do (a leaf has no children, an inner node no points of its own) it answers with 0,
  // null or false.
  class VRK_EXPORT Node {
   public:
    virtual ~Node() = default;
    virtual bool IsLeaf() const = 0;
    virtual int GetPointNumber(int iPlace) const = 0;               // places count from 1
    virtual void CollectPoints(VRKRawCollint& ioPoints) const = 0;  // appends all points below the node
    virtual bool AddPoint(int iPoint) = 0;
    virtual bool RemovePoint(int iPoint) = 0;
    virtual int GetPointCount() const = 0;
    virtual Node* GetChild(Position iPosition) = 0;  // null = no points there
    virtual const Node* GetChild(Position iPosition) const = 0;
    virtual bool SetChild(Position iPosition, std::unique_ptr<Node> iChild) = 0;
  };
  class InnerNode;
  class LeafNode;

  class NodeWalker;
  class NodeRunner;
  class BranchRunner;

  // Replaces the tree. The arrays are only read, and only during the build; numbers without a point are
  // passed over.
  void Build(std::span<const int> iPointNumbers, std::span<const VRKMathPoint> iCoords,
             const Strategy& iStrategy);
  // The same in three steps.
  void InitBuild(std::span<const int> iPointNumbers, std::span<const VRKMathPoint> iCoords,
                 const Strategy& iStrategy);
  void StartBuild();
  void FinalizeBuild();
  void Load(const char* iPath);  // nothing: octrees are not kept in files

  Node* Root() const { return _Root.get(); }  // null = no points
  const VRKMathPoint& RootOrigin() const { return _RootOrigin; }
  double RootSize() const { return _RootSize; }
  const Info& GetInfo() const { return _Info; }
  void RemoveRoot() { _Root.reset(); }
  bool OutOfRoot(const VRKMathPoint& iPoint) const;

  static bool NoChild(const Node& iNode);
  static bool OnlyOneChild(const Node& iNode, Position& oPosition);
  static VRKMathPoint CalcChildOri(Position iPosition, const VRKMathPoint& iOrigin, double iChildSize);
  static Position CalcChildPos(const VRKMathPoint& iPoint, const VRKMathPoint& iOrigin);

 private:
  void CalcRootOriginAndSize();
  bool IsWhole(std::span<const int> numbers, double size, int level) const;
  std::unique_ptr<Node> BuildRec(const VRKMathPoint& origin, double size, std::span<int> numbers, int level);

  std::unique_ptr<Node> _Root;
  VRKMathPoint _RootOrigin;
  double _RootSize = 0;
  Info _Info;
  std::span<const VRKMathPoint> _Coords;  // this and the numbers: only during a build
  std::vector<int> _PointNumbers;
  Strategy _Strategy;
};

class VRK_EXPORT VRKPolyPointsOctree::InnerNode final : public Node {
 public:
  bool IsLeaf() const override { return false; }
  int GetPointNumber(int) const override { return 0; }
  void CollectPoints(VRKRawCollint& ioPoints) const override;
  bool AddPoint(int) override { return false; }
  bool RemovePoint(int) override { return false; }
  int GetPointCount() const override { return 0; }
  Node* GetChild(Position iPosition) override { return _Children[iPosition].get(); }
  const Node* GetChild(Position iPosition) const override { return _Children[iPosition].get(); }
  bool SetChild(Position iPosition, std::unique_ptr<Node> iChild) override;

 private:
  std::array<std::unique_ptr<Node>, NbPos> _Children;
};

class VRK_EXPORT VRKPolyPointsOctree::LeafNode final : public Node {
 public:
  explicit LeafNode(std::span<const int> iPoints) : _Points(std::vector(iPoints.begin(), iPoints.end())) {}
  bool IsLeaf() const override { return true; }
  int GetPointNumber(int iPlace) const override;
  void CollectPoints(VRKRawCollint& ioPoints) const override { ioPoints.Append(_Points); }
  bool AddPoint(int iPoint) override;
  bool RemovePoint(int iPoint) override;
  int GetPointCount() const override { return _Points.Size(); }
  Node* GetChild(Position) override { return nullptr; }
  const Node* GetChild(Position) const override { return nullptr; }
  bool SetChild(Position, std::unique_ptr<Node>) override { return false; }
  int FillArray(std::span<int> oPoints) const;  // as many as fit; gives back how many

 private:
  VRKRawCollint _Points;
};

// A node with its cube.
class VRK_EXPORT VRKPolyPointsOctree::NodeWalker {
 public:
  NodeWalker() = default;
  explicit NodeWalker(const VRKPolyPointsOctree& iOctree) { Init(iOctree); }
  virtual ~NodeWalker() = default;
  NodeWalker(const NodeWalker&) = default;
  NodeWalker& operator=(const NodeWalker&) = default;
  void Init(const VRKPolyPointsOctree& iOctree) {
    Init(iOctree.Root(), iOctree.RootOrigin(), iOctree.RootSize());
  }
  void Init(const NodeWalker& iWalker) { Init(iWalker._Node, iWalker._Origin, iWalker._Size); }
  void Init(Node* iNode, const VRKMathPoint& iOrigin, double iSize);

  Node* CurNode() const { return _Node; }  // may be null: a cube without points
  Node* GetNode() const { return _Node; }
  void SetCurNode(Node* iNode) { _Node = iNode; }
  const VRKMathPoint& GetOrigin() const { return _Origin; }  // centre of the cube
  double GetSize() const { return _Size; }
  VRKMathBox GetBox(double iMargin) const;

  // False, and nothing moves, on a leaf or without a node.
  virtual bool GoToChild(Position iPosition);
  bool GoToChild(const VRKMathPoint& iPoint) { return GoToChild(CalcChildPos(iPoint, _Origin)); }
  // Down to the cube that holds a point; true when points were found there, which the second form appends.
  bool GoToLeaf(const VRKMathPoint& iPoint);
  bool GoToLeaf(const VRKMathPoint& iPoint, VRKRawCollint& ioPoints);
  NodeWalker GetChildRunner(Position iPosition) const;

 private:
  Node* _Node = nullptr;
  VRKMathPoint _Origin;
  double _Size = 0;
};

// A walker that knows its father and can therefore put another node in place of the current one.
class VRK_EXPORT VRKPolyPointsOctree::NodeRunner : public NodeWalker {
 public:
  explicit NodeRunner(const VRKPolyPointsOctree& iOctree) : NodeWalker(iOctree) {}
  void Init(const VRKPolyPointsOctree& iOctree);
  void Init(Node* iNode, const VRKMathPoint& iOrigin, double iSize, Node* iFather, Position iPosition);

  using NodeWalker::GoToChild;
  bool GoToChild(Position iPosition) override;
  NodeRunner GetChildRunner(Position iPosition) const;

  Node* FatherNode() const { return _Father; }  // null at the root
  Position CurPosInFather() const { return _Position; }
  void SetCurNodeInFather(std::unique_ptr<Node> iNode);  // nothing at the root

 private:
  Node* _Father = nullptr;
  Position _Position = 0;
};

// A runner that remembers its way from the root: it can go back, and look at the cubes around the current
// one.
class VRK_EXPORT VRKPolyPointsOctree::BranchRunner : public NodeRunner {
 public:
  explicit BranchRunner(const VRKPolyPointsOctree& iOctree) : NodeRunner(iOctree) {}
  void Init(const VRKPolyPointsOctree& iOctree) {
    _Stack.clear();
    NodeRunner::Init(iOctree);
  }

  using NodeRunner::GoToChild;
  bool GoToChild(Position iPosition) override;
  bool GoToFather();  // false at the root
  void GoToRoot();
  bool GoToBrother(Position iPosition) { return GoToFather() && GoToChild(iPosition); }

  // The neighbour is the cube of the same size on that side, with all that lies in it, or the larger leaf
  // there; there is none beyond the root and where no points are.
  bool NeighExist(Direction iDirection) { return GhostToNeighQuick(iDirection); }
  bool GetNeightPoints(Direction iDirection, VRKRawCollint& ioPoints);  // appends them

 protected:
  // The ghost goes up to the first common ancestor of the two cubes, noting the mirrored way down, and takes
  // it.
  using StackPosition = std::vector<Position>;
  void InitGhostAscend();
  bool GhostToFather();
  Position GhostPosInFather() const;
  bool GhostToNeighAscend(Direction iDirection, StackPosition& oPath);
  void InitGhostDescent();
  bool GhostToNeighQuick(Direction iDirection);

 private:
  struct Ancestor {
    Node* node;
    VRKMathPoint origin;
    double size;
    Position position;  // in its father
  };
  int GetDepth() const { return static_cast<int>(_Stack.size()); }

  std::vector<Ancestor> _Stack;  // from the root to the father
  int _GhostLevel = 0;
  StackPosition _GhostPath;
  NodeWalker _Ghost;
};
