#pragma once

#include "polygon/spatial_partition.h"

// Visits the pixels of a grid that a segment crosses, from its first end to its last. Where it passes exactly
// through a corner the next pixel lies diagonally across, or takes two steps when x and y run against each
// other.
//
//   VRKPolyPartitionSegmentWalker walker(grid);
//   for (walker.Start(p, q); walker.GetColumn() >= 0; walker.Next()) …
class VRKPolyPartitionSegmentWalker {
 public:
  explicit VRKPolyPartitionSegmentWalker(const VRKPolySpatialPartition2D& partition)
      : m_Partition(partition) {}

  void Start(const VRKMathPoint2D& p, const VRKMathPoint2D& q);  // no pixel when an end lies off the grid
  void Next();
  int GetColumn() const { return m_Column; }  // −1: the walk is over
  int GetRow() const { return m_Row; }

 private:
  const VRKPolySpatialPartition2D& m_Partition;
  int m_Column = -1, m_Row = 0, m_EndColumn = -1, m_EndRow = 0;
  int m_ColumnStep = 0, m_RowStep = 0, m_CornerRowStep = 0;
  double m_DeltaX = 0, m_DeltaY = 0;  // without sign
  // Above 0 the segment leaves the pixel through its upper or lower side, below 0 through the left or right
  // one.
  double m_Error = 0, m_CornerError = 0;
};
