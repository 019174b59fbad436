#pragma once

#include <algorithm>
#include <cmath>

#include "../math/box.h"

// Grid of square pixels over a box. Columns and rows count from 0.
class VRKPolySpatialPartition2D {
 public:
  // n pixels along the longer side. They are a little larger than the n-th part of it, so that points on the
  // right and upper side of the box lie in the grid too. A box without extent has one pixel of size 1.
  VRKPolySpatialPartition2D(const VRKMathBox2D& box, int n, double /*unused*/ = 0.0)
      : m_Low(box.GetLowLimit()) {
    const VRKMathVector2D extent = box.GetHighLimit() - m_Low;
    const double side = std::max(extent.x, extent.y) / std::max(n, 1) * (1 + 1e-9);
    if (side > 0 && std::isfinite(side)) m_Pixel = side;
    m_NbColumns = static_cast<int>(extent.x / m_Pixel) + 1;
    m_NbRows = static_cast<int>(extent.y / m_Pixel) + 1;
  }

  // In pixels from the low corner, limited to [−1, number of columns or rows], so that far points convert to
  // int.
  double GetPixelCoord0(const VRKMathPoint2D& p) const {
    return Limit((p.x - m_Low.x) / m_Pixel, m_NbColumns);
  }
  double GetPixelCoord1(const VRKMathPoint2D& p) const { return Limit((p.y - m_Low.y) / m_Pixel, m_NbRows); }
  int GetNbColumns() const { return m_NbColumns; }
  int GetNbRows() const { return m_NbRows; }

 private:
  static double Limit(double coordinate, int count) {
    return coordinate > -1 ? std::min(coordinate, static_cast<double>(count)) : -1;  // −1 for NaN too
  }

  VRKMathPoint2D m_Low;
  double m_Pixel = 1;
  int m_NbColumns, m_NbRows;
};
