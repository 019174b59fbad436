#include "blocks/flat_triangle.h"

FlatTriangle::FlatTriangle(const std::array<VRKMathPoint, 3>& triangle, const VRKMathPoint& point)
    : m_Point(point) {
  const auto& [a, b, c] = triangle;
  enum View { FromX, FromY, FromAbove };
  const auto isSeen = [&](View view) {
    const auto project = [view](const VRKMathVector& v) {
      return view == FromAbove ? VRKMathVector2D{v.x, v.y}
             : view == FromX   ? VRKMathVector2D{v.y, v.z}
                               : VRKMathVector2D{v.z, v.x};
    };
    m_Corners = {VRKMathVector2D{}, project(b - a), project(c - a)};
    m_Place = project(point - a);
    m_Area = Cross(m_Corners[1], m_Corners[2]);
    const double longest = std::max(m_Corners[1].Norm(), m_Corners[2].Norm());
    if (std::abs(m_Area) <= VRKGetDefaultTolerance().GetDegeneracyEpsilon() * longest * longest) m_Area = 0;
    return m_Area != 0;
  };
  const VRKMathVector n = Cross(b - a, c - a);
  const bool isFromAbove = isSeen(FromAbove);
  if (!isFromAbove && !isSeen(std::abs(n.x) > std::abs(n.y) ? FromX : FromY)) {
    const bool isUpright = a.x == b.x && a.y == b.y && a.x == c.x && a.y == c.y;
    if (!isUpright) isSeen(FromAbove);
    return;
  }

  for (int k = 0; k < 3; ++k)
    m_Weights[k] = Cross(m_Corners[(k + 1) % 3] - m_Place, m_Corners[(k + 2) % 3] - m_Place) / m_Area;
  const VRKMathPoint onPlane = a + (m_Weights[1] * (b - a) + m_Weights[2] * (c - a));
  m_Point = isFromAbove ? VRKMathPoint{point.x, point.y, onPlane.z} : onPlane;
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
