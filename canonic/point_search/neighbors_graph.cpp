/*
 * Keeps a list of neighbours for each vertex in one flat array of rows, each holding two counts
 * and room for up to _MaxSizeOfNeighborhood entries. Init must come first, since it sizes the
 * array; SetNeighbors and AddNeighbor then fill the rows and keep both counts equal.
 * KeepMutualNeighbors drops one-sided neighbours and lowers only the first count, so the former
 * one still tells how far the removed entries reach.
 */
#include "VRKPolyNeighborsGraph.h"

#include <algorithm>

#include "system/error.h"
#include "system/parallel.h"

namespace {

constexpr const char* kSourceFile = "VRKPolyNeighborsGraph";

// Without an early exit and in blocks, so that the compiler compares several entries at a time.
bool IsIn(std::span<const int> row, int vertex) {
  constexpr std::size_t kBlock = 4;
  bool found = false;
  for (; row.size() >= kBlock; row = row.subspan(kBlock)) {
    const int* block = row.data();
    int inBlock = 0;
    for (std::size_t i = 0; i < kBlock; ++i) inBlock |= block[i] == vertex;
    found |= inBlock != 0;
  }
  for (const int neighbor : row) found |= neighbor == vertex;
  return found;
}

}  // namespace

void VRKPolyNeighborsGraph::Init(int iNbOfVertices, int iMaxSizeOfNeighborhood) {
  _NbOfVertices = iNbOfVertices;
  _MaxSizeOfNeighborhood = iMaxSizeOfNeighborhood;
  // The start of the row after the last is the length of the whole array, and the zeros leave each
  // list empty.
  _Neighbors.assign(RowOf(iNbOfVertices), 0);
}

void VRKPolyNeighborsGraph::SetNeighbors(int iVertex, std::span<const int> iNeighbors) {
  if (std::ssize(iNeighbors) > _MaxSizeOfNeighborhood)
    VRKFatalError("AssertionFailed:iNbNeighbors <= _Graph->_MaxSizeOfNeighborhood", kSourceFile, __LINE__);
  const std::size_t row = RowOf(iVertex);
  _Neighbors[row + COUNT] = _Neighbors[row + FORMER_COUNT] = static_cast<int>(iNeighbors.size());
  std::copy(iNeighbors.begin(), iNeighbors.end(), _Neighbors.begin() + row + FIRST);
}

void VRKPolyNeighborsGraph::AddNeighbor(int iVertex, int iNeighbor) {
  const std::size_t row = RowOf(iVertex);
  const int size = _Neighbors[row + COUNT];
  if (size >= _MaxSizeOfNeighborhood)
    VRKFatalError("AssertionFailed:*_Size < _Graph->_MaxSizeOfNeighborhood", kSourceFile, __LINE__);
  _Neighbors[row + FIRST + size] = iNeighbor;
  _Neighbors[row + COUNT] = _Neighbors[row + FORMER_COUNT] = size + 1;
}

// Sorts the rows in place so that equal neighbours end up side by side, which changes their order.
// It stops at the first row with a repeat and leaves the later ones unsorted.
bool VRKPolyNeighborsGraph::IsIrredundant() {
  for (int vertex = 0; vertex < _NbOfVertices; ++vertex) {
    const std::size_t row = RowOf(vertex);
    const auto neighbors = std::span(_Neighbors).subspan(row + FIRST, _Neighbors[row + COUNT]);
    std::sort(neighbors.begin(), neighbors.end());
    if (std::adjacent_find(neighbors.begin(), neighbors.end()) != neighbors.end()) return false;
  }
  return true;
}

void VRKPolyNeighborsGraph::KeepMutualNeighbors() {
  // What a row keeps depends only on the rows as they were, so all are looked at before the first one
  // changes.
  std::vector<char> isMutual(_Neighbors.size());
  // Each vertex writes only to its own row's places, and chars, unlike the packed bits of
  // std::vector<bool>, can be written by several threads at once.
  VRKParallelFor(0, _NbOfVertices, [&](int vertex) {
    std::size_t place = RowOf(vertex) + FIRST;
    for (const int neighbor : GetNeighbors(vertex)) isMutual[place++] = IsIn(GetNeighbors(neighbor), vertex);
  });
  // The last neighbour of a row changes places with a removed one.
  VRKParallelFor(0, _NbOfVertices, [&](int vertex) {
    const std::size_t first = RowOf(vertex) + FIRST;
    int& size = _Neighbors[RowOf(vertex) + COUNT];
    // With a, b, c, d and only b not mutual, size falls to 3 and the row becomes a, d, c, b. The
    // place does not advance, so d is looked at next.
    for (std::size_t place = first; place < first + size;) {
      if (isMutual[place]) {
        ++place;
        continue;
      }
      --size;
      std::swap(_Neighbors[place], _Neighbors[first + size]);
      // The mark follows the neighbour that moved in, or it would be judged by the mark of the
      // removed one.
      isMutual[place] = isMutual[first + size];
    }
  });
}
