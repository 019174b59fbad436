#pragma once

#include <array>
#include <span>
#include <utility>
#include <vector>

#include "../host/math/vector.h"
#include "../host/system/export.h"

// Tells which pixels of a grid a triangle or a segment touches, seen from above. What comes within the
// tolerance's resolution of a pixel's border touches the pixel beyond it too. A query costs time by the rows
// touched; it allocates nothing, so that one raster serves one thread. What has a coordinate that is not
// finite touches nothing.
//
//   VRKPolyWatershedRaster raster(low.x, low.y, width, height, nbColumns, nbRows, tolerance);
//   raster.GetPixelsImpactedByTriangle(a, b, c).ForEach([&](int column, int row) { … });
class VRK_EXPORT VRKPolyWatershedRaster {
 public:
  struct Span_t {
    int m_First, m_Last;  // columns from 0, both included
  };
  // Valid until the next query.
  struct Pixels_t {
    int m_FirstRow = 0;
    std::span<const Span_t> m_Rows;
    template <class F>
    void ForEach(F&& f) const {
      for (int i = 0; i < static_cast<int>(m_Rows.size()); ++i)
        for (int column = m_Rows[i].m_First; column <= m_Rows[i].m_Last; ++column) f(column, m_FirstRow + i);
    }
  };
  struct RasterSpecs_t {
    double m_X = 0, m_Y = 0;           // low corner of the first pixel
    double m_Width = 0, m_Height = 0;  // of a pixel
    int m_NbColumns = 0, m_NbRows = 0;
    double m_SnapTolerance = 0;  // a length, and a fraction of a pixel
  };

  VRKPolyWatershedRaster(double x, double y, double width, double height, int nbColumns, int nbRows,
                         const VRKTolerance& tolerance);
  void Init(double x, double y, double width, double height, int nbColumns, int nbRows);  // another grid
  const RasterSpecs_t& GetRasterSpecs() const { return m_Specs; }

  Pixels_t GetPixelsImpactedByTriangle(const VRKMathPoint2D& a, const VRKMathPoint2D& b,
                                       const VRKMathPoint2D& c);
  Pixels_t GetPixelsImpactedByTriangle(const std::array<float, 2>& a, const std::array<float, 2>& b,
                                       const std::array<float, 2>& c);
  Pixels_t GetPixelsImpactedBySegment(const std::array<float, 2>& p, const std::array<float, 2>& q);

 private:
  // The pixel of a coordinate, −1 before the grid and the number of pixels after it, and the step to the
  // pixel beyond a border that lies within the tolerance (0: none).
  struct Cell {
    int index, neighbour;
  };
  Cell Snap(double coordinate, double low, double inverseSize, int count) const;
  Cell FloorX(double x) const { return Snap(x, m_Specs.m_X, m_InverseWidth, m_Specs.m_NbColumns); }
  Cell FloorY(double y) const { return Snap(y, m_Specs.m_Y, m_InverseHeight, m_Specs.m_NbRows); }
  void AddValue(int row, int column);
  void AddPoint(const Cell& row, const Cell& column);
  void AddSide(const VRKMathPoint2D& from, const VRKMathPoint2D& to, int fromRow, int toRow);
  Pixels_t GetPixelsImpactedByOrderedTriangle(const std::array<VRKMathPoint2D, 3>& corners);

  RasterSpecs_t m_Specs;
  double m_InverseWidth = 0, m_InverseHeight = 0;
  double m_Epsilon;             // smallest divisor
  std::vector<Span_t> m_Spans;  // by row
};
