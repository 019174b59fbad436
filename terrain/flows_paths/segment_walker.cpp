/*
 * Walks along a segment pixel by pixel with a running error, without computing the crossings.
 * Start sets the first and last pixel, the directions and the error. Each Next moves on and
 * corrects the error, until the last pixel is passed and the column becomes -1.
 */
#include "flows_paths/segment_walker.h"

#include <cmath>

void VRKPolyPartitionSegmentWalker::Start(const VRKMathPoint2D& p, const VRKMathPoint2D& q) {
  const double x = m_Partition.GetPixelCoord0(p), y = m_Partition.GetPixelCoord1(p);
  m_Column = static_cast<int>(std::floor(x));
  m_Row = static_cast<int>(std::floor(y));
  m_EndColumn = static_cast<int>(std::floor(m_Partition.GetPixelCoord0(q)));
  m_EndRow = static_cast<int>(std::floor(m_Partition.GetPixelCoord1(q)));
  const auto isInside = [&](int column, int row) {
    return column >= 0 && column < m_Partition.GetNbColumns() && row >= 0 && row < m_Partition.GetNbRows();
  };
  if (!isInside(m_Column, m_Row) || !isInside(m_EndColumn, m_EndRow)) {
    m_Column = m_EndColumn = -1;
    m_Row = m_EndRow = 0;
    return;
  }
  const VRKMathVector2D way = q - p;
  m_ColumnStep = (way.x > 0) - (way.x < 0);
  m_RowStep = (way.y > 0) - (way.y < 0);
  m_DeltaX = std::abs(way.x);
  m_DeltaY = std::abs(way.y);
  // Shares of a pixel that lie ahead, to its vertical and to its horizontal side.
  const double aheadX = way.x >= 0 ? 1 - (x - m_Column) : x - m_Column;
  const double aheadY = way.y >= 0 ? 1 - (y - m_Row) : y - m_Row;
  // Compares aheadX / m_DeltaX with aheadY / m_DeltaY, multiplied out so that nothing is divided
  // by 0. From (0.5, 0.5) to (2.5, 1.5) it is 0.5 * 1 - 0.5 * 2 = -0.5, so the column moves first.
  m_Error = aheadX * m_DeltaY - aheadY * m_DeltaX;
  const bool runTogether = (way.x >= 0) == (way.y >= 0);
  m_CornerRowStep = runTogether ? m_RowStep : 0;
  m_CornerError = runTogether ? m_DeltaY - m_DeltaX : m_DeltaY;
}

void VRKPolyPartitionSegmentWalker::Next() {
  // The factor makes one comparison serve both directions. Once a direction has no pixels left the
  // error is ignored, so rounding cannot carry the walk past its end.
  const bool hasColumns = m_Column * m_ColumnStep < m_EndColumn * m_ColumnStep;
  const bool hasRows = m_Row * m_RowStep < m_EndRow * m_RowStep;
  if (!hasColumns && !hasRows) {
    m_Column = m_EndColumn = -1;
  } else if (!hasRows) {
    m_Column += m_ColumnStep;
  } else if (!hasColumns || m_Error > 0) {
    m_Row += m_RowStep;
    m_Error -= m_DeltaX;
  } else if (m_Error < 0) {
    m_Column += m_ColumnStep;
    m_Error += m_DeltaY;
  } else {
    m_Column += m_ColumnStep;
    m_Row += m_CornerRowStep;
    m_Error = m_CornerError;
  }
}
