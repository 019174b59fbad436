#pragma once

#include <cstddef>
#include <span>
#include <vector>

#include "../host/system/export.h"

// The neighbours of each point of a cloud, in rows of a fixed capacity. Points are numbered from 0; a point
// may stand in its own row. Different rows may be written from different threads.
//
//   VRKPolyNeighborsGraph graph;
//   graph.Init(numberOfPoints, 20);
//   graph.SetNeighbors(7, neighbors);
//   for (int neighbor : graph.GetNeighbors(7)) …
class VRK_EXPORT VRKPolyNeighborsGraph {
 public:
  // Forgets what was stored and makes iNbOfVertices empty rows.
  void Init(int iNbOfVertices, int iMaxSizeOfNeighborhood);

  int NbOfVertices() const { return _NbOfVertices; }
  int MaxSizeOfNeighborhood() const { return _MaxSizeOfNeighborhood; }
  std::span<const int> GetNeighbors(int iVertex) const { return GetRow(iVertex, COUNT); }
  // The same with those that KeepMutualNeighbors has removed since, which come last.
  std::span<const int> GetFormerNeighbors(int iVertex) const { return GetRow(iVertex, FORMER_COUNT); }

  // At most MaxSizeOfNeighborhood() neighbours fit in a row; more is a fatal error.
  void SetNeighbors(int iVertex, std::span<const int> iNeighbors);
  void AddNeighbor(int iVertex, int iNeighbor);

  // Whether no row holds a neighbour twice. Sorts the rows, up to the first one with a repeat.
  bool IsIrredundant();

  // Removes j from the row of i unless i stands in the row of j. Changes the order inside rows.
  void KeepMutualNeighbors();

 private:
  enum { COUNT, FORMER_COUNT, FIRST };  // places in a row

  std::size_t RowOf(int iVertex) const {
    return static_cast<std::size_t>(iVertex) * (static_cast<std::size_t>(_MaxSizeOfNeighborhood) + FIRST);
  }
  std::span<const int> GetRow(int iVertex, int iCount) const {
    const int* row = _Neighbors.data() + RowOf(iVertex);
    return {row + FIRST, static_cast<std::size_t>(row[iCount])};
  }

  int _MaxSizeOfNeighborhood = 0;
  int _NbOfVertices = 0;
  std::vector<int> _Neighbors;  // per row two counts, then its neighbours and unused places
};
