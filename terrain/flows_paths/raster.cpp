/*
 * Finds the pixels of a grid that a triangle or a segment touches, as one span of columns per row.
 * A query sorts the corners by y and empties the spans of the rows between them, widens them with
 * the corners and with the points where sides cross the lines between rows, then cuts them to the
 * grid. This is enough because a convex shape reaches farthest left and right in a row at one of
 * these points. The result is a view into m_Spans, which all queries share, so it holds only until
 * the next query or Init.
 */
#include <algorithm>
#include <cmath>

#include "VRKPolyWatershedRaster.h"

VRKPolyWatershedRaster::VRKPolyWatershedRaster(double x, double y, double width, double height, int nbColumns,
                                               int nbRows, const VRKTolerance& tolerance)
    : m_Epsilon(tolerance.EpsgForRelativeTest()) {
  // Init carries the snap tolerance over from the old specs, so it has to be set first.
  m_Specs.m_SnapTolerance = tolerance.GetResolution();
  Init(x, y, width, height, nbColumns, nbRows);
}

void VRKPolyWatershedRaster::Init(double x, double y, double width, double height, int nbColumns,
                                  int nbRows) {
  m_Specs = {x, y, width, height, std::max(nbColumns, 0), std::max(nbRows, 0), m_Specs.m_SnapTolerance};
  // A size not above m_Epsilon gets the inverse 0: Snap then puts every finite coordinate from the
  // low limit on into cell 0.
  m_InverseWidth = width > m_Epsilon ? 1 / width : 0;
  m_InverseHeight = height > m_Epsilon ? 1 / height : 0;
  m_Spans.assign(static_cast<std::size_t>(m_Specs.m_NbRows), {});
}

VRKPolyWatershedRaster::Pixels_t VRKPolyWatershedRaster::GetPixelsImpactedByTriangle(
    const VRKMathPoint2D& a, const VRKMathPoint2D& b, const VRKMathPoint2D& c) {
  // Three swaps of neighbours sort by y, the order that AddSide needs.
  std::array corners{a, b, c};
  if (corners[1].y < corners[0].y) std::swap(corners[0], corners[1]);
  if (corners[2].y < corners[1].y) std::swap(corners[1], corners[2]);
  if (corners[1].y < corners[0].y) std::swap(corners[0], corners[1]);
  return GetPixelsImpactedByOrderedTriangle(corners);
}

VRKPolyWatershedRaster::Pixels_t VRKPolyWatershedRaster::GetPixelsImpactedByTriangle(
    const std::array<float, 2>& a, const std::array<float, 2>& b, const std::array<float, 2>& c) {
  return GetPixelsImpactedByTriangle(VRKMathPoint2D{a[0], a[1]}, VRKMathPoint2D{b[0], b[1]},
                                     VRKMathPoint2D{c[0], c[1]});
}

VRKPolyWatershedRaster::Pixels_t VRKPolyWatershedRaster::GetPixelsImpactedBySegment(
    const std::array<float, 2>& p, const std::array<float, 2>& q) {
  return GetPixelsImpactedByTriangle(p, p, q);
}

// Gives a cell from -1 to count, where both ends lie outside, and the way to a second cell if a
// line is within the tolerance. With low 0, size 1, count 10 and tolerance 0.01, 3.005 gives {3,
// -1}, 3.995 gives {3, 1} and 10.005 gives {10, -1}.
VRKPolyWatershedRaster::Cell VRKPolyWatershedRaster::Snap(double coordinate, double low, double inverseSize,
                                                          int count) const {
  const double tolerance = m_Specs.m_SnapTolerance;
  // The negated comparison also catches NaN, which must not reach the conversion to int.
  if (!(coordinate >= low - tolerance)) return {-1, 0};
  const double place = (coordinate - low) * inverseSize;
  if (place < 0) return {-1, 1};
  if (place >= count + 1.0) return {count, 0};  // before the conversion: it may be too large for an int
  const double cell = std::floor(place), part = place - cell;
  const int index = static_cast<int>(cell);
  if (part < tolerance && index >= 1) return {index, -1};
  return {index, part > 1 - tolerance && index < count ? 1 : 0};
}

// Columns outside the grid still widen the span: a row that is crossed from side to side may have
// no point inside.
void VRKPolyWatershedRaster::AddValue(int row, int column) {
  if (row < 0 || row >= m_Specs.m_NbRows) return;
  Span_t& span = m_Spans[row];
  span.m_First = std::min(span.m_First, column);
  span.m_Last = std::max(span.m_Last, column);
}

void VRKPolyWatershedRaster::AddPoint(const Cell& row, const Cell& column) {
  for (const int r : {row.index, row.index + row.neighbour}) {
    AddValue(r, column.index);
    AddValue(r, column.index + column.neighbour);
  }
}

// Where a side crosses the lines between rows it touches the pixels on both sides of them.
void VRKPolyWatershedRaster::AddSide(const VRKMathPoint2D& from, const VRKMathPoint2D& to, int fromRow,
                                     int toRow) {
  const double slope = (to.x - from.x) / std::max(m_Epsilon, to.y - from.y);
  // The lower line of a row parts it from the row before, hence the start one after fromRow. From
  // (0.5, 0.5) to (2.5, 2.5) on unit pixels the lines y = 1 and y = 2 are crossed at x = 1 and x =
  // 2.
  for (int row = std::max(fromRow, -1) + 1; row <= toRow; ++row) {
    const double y = m_Specs.m_Y + row * m_Specs.m_Height;
    AddPoint({row, -1}, FloorX(from.x + (y - from.y) * slope));
  }
}

VRKPolyWatershedRaster::Pixels_t VRKPolyWatershedRaster::GetPixelsImpactedByOrderedTriangle(
    const std::array<VRKMathPoint2D, 3>& corners) {
  const auto& [low, middle, high] = corners;
  const int nbColumns = m_Specs.m_NbColumns, nbRows = m_Specs.m_NbRows;
  const auto isFinite = [](const VRKMathPoint2D& p) { return std::isfinite(p.x) && std::isfinite(p.y); };
  if (nbRows == 0 || !std::all_of(corners.begin(), corners.end(), isFinite)) return {};
  const Cell lowRow = FloorY(low.y), middleRow = FloorY(middle.y), highRow = FloorY(high.y);
  if (lowRow.index >= nbRows || highRow.index < 0) return {};

  const int firstRow = std::max(lowRow.index, 0), lastRow = std::min(highRow.index, nbRows - 1);
  // An empty span: its first column lies beyond any that Snap gives, so a row to which nothing is
  // added is skipped below.
  std::fill(m_Spans.begin() + firstRow, m_Spans.begin() + lastRow + 1, Span_t{nbColumns + 1, -1});
  AddPoint(lowRow, FloorX(low.x));
  AddPoint(middleRow, FloorX(middle.x));
  AddPoint(highRow, FloorX(high.x));
  AddSide(low, middle, lowRow.index, middleRow.index);
  AddSide(low, high, lowRow.index, highRow.index);
  AddSide(middle, high, middleRow.index, highRow.index);

  int first = lastRow + 1, last = lastRow;
  for (int row = firstRow; row <= lastRow; ++row) {
    Span_t& span = m_Spans[row];
    if (span.m_First >= nbColumns || span.m_Last < 0) continue;
    span = {std::max(span.m_First, 0), std::min(span.m_Last, nbColumns - 1)};
    first = std::min(first, row);
    last = row;
  }
  if (first > last) return {};
  return {first, std::span<const Span_t>(m_Spans).subspan(first, last - first + 1)};
}
