#include "VRKPolyNeighborsGraph.h"

#include <algorithm>

#include "system/error.h"
#include "system/parallel.h"

namespace {

constexpr const char* kSourceFile = "VRKPolyNeighborsGraph";

// Without an early exit, so that the compiler compares several entries at a time.
bool IsIn(std::span<const int> row, int vertex) {
  bool found = false;
  for (const int neighbor : row) found |= neighbor == vertex;
  return found;
}

}  // namespace

void VRKPolyNeighborsGraph::Init(int iNbOfVertices, int iMaxSizeOfNeighborhood) {
  _NbOfVertices = iNbOfVertices;
  _MaxSizeOfNeighborhood = iMaxSizeOfNeighborhood;
  _Neighbors.assign(RowOf(iNbOfVertices), 0);
}

void VRKPolyNeighborsGraph::SetNeighbors(int iVertex, std::span<const int> iNeighbors) {
  if (std::ssize(iNeighbors) > _MaxSizeOfNeighborhood)
    VRKFatalError("AssertionFailed:iNbNeighbors <= _Graph->_MaxSizeOfNeighborhood", kSourceFile, __LINE__);
  const std::size_t row = RowOf(iVertex);
  _Neighbors[row] = static_cast<int>(iNeighbors.size());
  std::copy(iNeighbors.begin(), iNeighbors.end(), _Neighbors.begin() + row + 1);
}

void VRKPolyNeighborsGraph::AddNeighbor(int iVertex, int iNeighbor) {
  int& size = _Neighbors[RowOf(iVertex)];
  if (size >= _MaxSizeOfNeighborhood)
    VRKFatalError("AssertionFailed:*_Size < _Graph->_MaxSizeOfNeighborhood", kSourceFile, __LINE__);
  _Neighbors[RowOf(iVertex) + ++size] = iNeighbor;
}

bool VRKPolyNeighborsGraph::IsIrredundant() {
  for (int vertex = 0; vertex < _NbOfVertices; ++vertex) {
    const std::size_t row = RowOf(vertex);
    const auto neighbors = std::span(_Neighbors).subspan(row + 1, _Neighbors[row]);
    std::sort(neighbors.begin(), neighbors.end());
    if (std::adjacent_find(neighbors.begin(), neighbors.end()) != neighbors.end()) return false;
  }
  return true;
}

void VRKPolyNeighborsGraph::KeepMutualNeighbors() {
  // What a row keeps depends only on the rows as they were, so all are looked at before the first one
  // changes.
  std::vector<char> isMutual(_Neighbors.size());
  VRKParallelFor(0, _NbOfVertices, [&](int vertex) {
    const std::size_t row = RowOf(vertex);
    for (int place = 1; place <= _Neighbors[row]; ++place)
      isMutual[row + place] = IsIn(GetNeighbors(_Neighbors[row + place]), vertex);
  });
  // The last neighbour of a row takes the place of a removed one.
  VRKParallelFor(0, _NbOfVertices, [&](int vertex) {
    const std::size_t row = RowOf(vertex);
    int& size = _Neighbors[row];
    for (int place = 1; place <= size;) {
      if (isMutual[row + place]) {
        ++place;
        continue;
      }
      _Neighbors[row + place] = _Neighbors[row + size];
      isMutual[row + place] = isMutual[row + size--];
    }
  });
}
