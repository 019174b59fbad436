/*
 * Finds a direction from which a triangle shows an area and expresses a point by its corners in
 * that projection. TriangleView settles the axis and signed doubled area; FlatTriangle then
 * computes relative to the first corner. A triangle without area keeps zero weights, but its sides
 * can still be measured.
 */
#include "blocks/flat_triangle.h"

TriangleView::TriangleView(const std::array<VRKMathPoint, 3>& triangle) {
  const auto& [a, b, c] = triangle;
  const VRKMathVector toNext = b - a, toLast = c - a;
  double rounding = 0;
  for (const VRKMathPoint& p : triangle)
    rounding = std::max({rounding, 1e-15 * std::abs(p.x), 1e-15 * std::abs(p.y)});
  if (TryAxis(AlongZ, toNext, toLast, rounding)) return;
  const VRKMathVector n = Cross(toNext, toLast);
  if (TryAxis(std::abs(n.x) > std::abs(n.y) ? AlongX : AlongY, toNext, toLast, rounding)) return;
  // Neither view showed an area. A line that is not upright goes back to the view from above,
  // where it keeps a length.
  const bool isUpright = a.x == b.x && a.y == b.y && a.x == c.x && a.y == c.y;
  if (!isUpright) m_Axis = AlongZ;
}

bool TriangleView::TryAxis(Axis axis, const VRKMathVector& toNext, const VRKMathVector& toLast,
                           double rounding) {
  m_Axis = axis;
  const VRKMathVector2D next = Project(toNext), last = Project(toLast);
  m_Area = Cross(next, last);
  const double longest = std::max(Dot(next, next), Dot(last, last));
  if (std::abs(m_Area) <= VRKGetDefaultTolerance().GetDegeneracyEpsilon() * longest ||
      std::abs(m_Area) <= rounding * std::sqrt(longest))
    m_Area = 0;
  return m_Area != 0;
}

FlatTriangle::FlatTriangle(const std::array<VRKMathPoint, 3>& triangle, const VRKMathPoint& point)
    : m_View(triangle), m_Point(point) {
  const auto& [a, b, c] = triangle;
  m_Corners = {VRKMathVector2D{}, m_View.Project(b - a), m_View.Project(c - a)};
  m_Place = m_View.Project(point - a);
  if (IsLine()) return;

  // Dividing by the signed area keeps inner weights positive for clockwise triangles too. Corners
  // (0,0), (4,0), (0,4) and point (1,1) give 8/16, 4/16 and 4/16.
  for (int k = 0; k < 3; ++k)
    m_Weights[k] =
        Cross(m_Corners[(k + 1) % 3] - m_Place, m_Corners[(k + 2) % 3] - m_Place) / m_View.GetDoubledArea();
  const VRKMathPoint onPlane = a + (m_Weights[1] * (b - a) + m_Weights[2] * (c - a));
  // From above, x and y stay exactly as given and only the height is computed.
  m_Point = m_View.IsFromAbove() ? VRKMathPoint{point.x, point.y, onPlane.z} : onPlane;
}

double FlatTriangle::GetWeightOnSide(int corner) const {
  const VRKMathVector2D& end = m_Corners[(corner + 1) % 3];
  const VRKMathVector2D side = m_Corners[corner] - end;
  const double square = Dot(side, side);
  return square > 0 ? Dot(m_Place - end, side) / square : 0;
}

double FlatTriangle::GetDistanceFromSide(int corner, double weight) const {
  const VRKMathVector2D& end = m_Corners[(corner + 1) % 3];
  return (m_Place - end - weight * (m_Corners[corner] - end)).Norm();
}
