/*
 * Keeps the books of a detection: which primitive owns which point, and which primitives touch. A
 * primitive's _Content and the entries of _PrimitivesInv describe the same ownership from two
 * sides, so they have to change together. The functions here also build and drop the search tree
 * and the neighbour graph, the tree first because the graph is made from it.
 */
#include "cloud_primitives/cloud_detection.h"
#include "cloud_primitives/point_neighborhoods.h"
#include "system/error.h"

// Points of the former content keep their old entry in _PrimitivesInv; a caller that shrinks a
// primitive must reset them first.
void SetContent(CloudDetection& run, AbstractPrimitive& primitive, std::vector<int> content) {
  primitive._Content = std::move(content);
  primitive._Changed = true;
  for (const int point : primitive._Content) run._PrimitivesInv[point] = &primitive;
}

void Link(AbstractPrimitive& a, AbstractPrimitive& b) {
  if (&a == &b) return;
  a._Neighbors.insert(&b);
  b._Neighbors.insert(&a);
}

// The object stays in place with _Removed set, so pointers to it remain usable.
void RemovePrimitive(CloudDetection& run, AbstractPrimitive& primitive) {
  // A point that another primitive has claimed meanwhile keeps its new owner.
  for (const int point : primitive._Content)
    if (run._PrimitivesInv[point] == &primitive) run._PrimitivesInv[point] = nullptr;
  primitive._Content.clear();
  if (primitive.GetType() == AbstractPrimitive::PLANE) primitive._State = AbstractPrimitive::EXCLUDED;
  // Absorbed neighbours keep their link to the removed primitive, which is why GetNeighbors
  // filters.
  for (AbstractPrimitive* neighbor : primitive._Neighbors)
    if (!neighbor->_Absorbed) neighbor->_Neighbors.erase(&primitive);
  primitive._Removed = true;
}

std::vector<AbstractPrimitive*> GetNeighbors(const AbstractPrimitive& primitive) {
  std::vector<AbstractPrimitive*> living;
  for (AbstractPrimitive* neighbor : primitive._Neighbors)
    if (!neighbor->_Removed) living.push_back(neighbor);
  return living;
}

// The primitive itself must not be among the others, as its content would be inserted into itself.
void TakeOver(CloudDetection& run, AbstractPrimitive& primitive, std::span<AbstractPrimitive* const> others) {
  for (AbstractPrimitive* other : others) {
    // Ownership and content move before the removal, which empties the other's content. If {1, 2}
    // takes over {3}, point 3 already has its new owner when RemovePrimitive looks at it.
    for (const int point : other->_Content) run._PrimitivesInv[point] = &primitive;
    primitive._Content.insert(primitive._Content.end(), other->_Content.begin(), other->_Content.end());
    const std::vector<AbstractPrimitive*> neighbors = GetNeighbors(*other);
    RemovePrimitive(run, *other);
    for (AbstractPrimitive* neighbor : neighbors) Link(primitive, *neighbor);
  }
}

void BuildKDTree(CloudDetection& run) {
  constexpr int kMaxPointsPerLeaf = 60;
  if (run._Tree) VRKFatalError("AssertionFailed:_Tree == 0", "VRKPolyDetectPrimitivesInCloud", __LINE__);
  run._Tree = std::make_unique<VRKPolyKDTree>();
  run._Tree->Build(run._Points, kMaxPointsPerLeaf);
}

// Needs the tree. Dropping one-sided links can leave a point with fewer neighbours than the size
// asked for.
void BuildGraph(CloudDetection& run) {
  run._Graph = std::make_unique<VRKPolyNeighborsGraph>();
  run._Tree->FindNeighborhoods(run._ParamSizeOfNeighborhood, *run._Graph);
  run._Graph->KeepMutualNeighbors();
}

void ClearGraph(CloudDetection& run) {
  run._Tree.reset();
  run._Graph.reset();
}

// Tree, graph and normals survive, so that the next Run can use them again.
void ClearPrimitivesDetection(CloudDetection& run) {
  run._Tags.clear();
  run._PrimitivesInv.clear();
  run._AverageDistances.clear();
  run._PrimitivesTable.clear();
  run._Statistics.clear();
  run._TabOfFirstPrimitives.clear();
  run._FirstOwners.clear();
  run._IsReadyForPicks = false;
  run._Primitives.Clear();
}
