#include "math/plane.h"

namespace {

// The coordinate axis with the smallest component of the direction; of equal ones x before y before z.
VRKMathVector AxisFarthestFrom(const VRKMathVector& direction) {
  const double x = std::abs(direction.x), y = std::abs(direction.y), z = std::abs(direction.z);
  if (x <= y && x <= z) return {1, 0, 0};
  return y <= z ? VRKMathVector{0, 1, 0} : VRKMathVector{0, 0, 1};
}

// A unit vector perpendicular to a unit vector.
VRKMathVector Perpendicular(const VRKMathVector& unit) {
  const VRKMathVector axis = AxisFarthestFrom(unit);
  return (axis - Dot(axis, unit) * unit).Normalized();
}

constexpr double kSmallestSine = 1e-12;  // below it the common normal of two unit vectors is rounding noise

// Unit normal of a unit vector and another direction b, zero when b is parallel to it. It is perpendicular to
// the unit vector to the last digit, also when the two are nearly parallel.
VRKMathVector CommonNormal(const VRKMathVector& unit, const VRKMathVector& b) {
  const VRKMathVector across = b - Dot(b, unit) * unit;
  return across.Norm() > kSmallestSine ? Cross(unit, across.Normalized()).Normalized() : VRKMathVector{};
}

}  // namespace

VRKMathPlane::VRKMathPlane(const VRKMathPoint& origin, const VRKMathVector& normal) : m_Origin(origin) {
  SetFrame({}, normal.Normalized());
}

VRKMathPlane::VRKMathPlane(const VRKMathPoint& origin, const VRKMathVector& direction1,
                           const VRKMathVector& direction2)
    : m_Origin(origin) {
  const VRKMathVector first = direction1.Normalized(), second = direction2.Normalized();
  SetFrame(first == VRKMathVector{} ? second : first, CommonNormal(first, second));
}

VRKMathPlane::VRKMathPlane(const VRKMathPoint& p1, const VRKMathPoint& p2, const VRKMathPoint& p3) {
  Set(p1, p2, p3);
}

bool VRKMathPlane::Set(const VRKMathPoint& p1, const VRKMathPoint& p2, const VRKMathPoint& p3) {
  m_Origin = p1;
  const double longest = std::max({p1.DistanceTo(p2), p1.DistanceTo(p3), p2.DistanceTo(p3)});
  if (!(longest > 0)) {
    SetFrame({}, {});
    return false;
  }
  const VRKMathVector a = (p2 - p1) / longest, b = (p3 - p1) / longest;
  const bool isTriangle = Cross(a, b).Norm() > 1e-9;
  const VRKMathVector first = a.Normalized() == VRKMathVector{} ? b.Normalized() : a.Normalized();
  SetFrame(first, isTriangle ? CommonNormal(first, b) : VRKMathVector{});
  return isTriangle;
}

// Perpendicular unit vectors; a zero one is chosen here.
void VRKMathPlane::SetFrame(const VRKMathVector& first, const VRKMathVector& normal) {
  const VRKMathVector none;
  if (normal != none)
    m_Normal = normal;
  else
    m_Normal = first != none ? Perpendicular(first) : VRKMathVector{0, 0, 1};
  m_First = first != none ? first : Perpendicular(m_Normal);
  m_Second = Cross(m_Normal, m_First);
}

bool VRKMathLine::Set(const VRKMathPoint& start, const VRKMathPoint& end) {
  m_Origin = start;
  m_Direction = end - start;
  m_Scale = m_Direction.Normalize();
  if (m_Direction != VRKMathVector{}) return true;
  m_Scale = 0;  // the length may be infinite
  return false;
}

void VRKMathLine::SetDirection(const VRKMathVector& direction) {
  m_Direction = direction.Normalized();
  m_Scale = 1;
}

double VRKMathLine::Project(const VRKMathPoint& p) const {
  return m_Scale > 0 ? Dot(p - m_Origin, m_Direction) / m_Scale : 0.0;
}

double VRKMathLine::DistanceTo(const VRKMathPoint& p) const {
  const VRKMathVector d = p - m_Origin;
  return (d - Dot(d, m_Direction) * m_Direction).Norm();
}

int VRKMathLine::Intersect(const VRKMathLine& other, double range, double tolerance, double& onOther,
                           double& onThis) const {
  const VRKMathVector normal = Cross(m_Direction, other.m_Direction);
  const double squareSine = normal.SquareNorm();
  if (squareSine <= kSmallestSine * kSmallestSine || m_Scale <= 0 || other.m_Scale <= 0) return 0;
  const VRKMathVector between = other.m_Origin - m_Origin;
  const double here = Dot(Cross(between, other.m_Direction), normal) / squareSine / m_Scale;
  const double there = Dot(Cross(between, m_Direction), normal) / squareSine / other.m_Scale;
  if (std::abs(here) > range || std::abs(there) > range) return 0;
  if (EvalPoint(here).DistanceTo(other.EvalPoint(there)) > tolerance) return 0;
  onOther = there;
  onThis = here;
  return 1;
}
