#pragma once

#include "../system/export.h"
#include "vector.h"

// A plane with a frame: always orthonormal and right-handed (first × second = normal), whatever it is made
// from. Directions that the input leaves open are filled in from the coordinate axes.
class VRK_EXPORT VRKMathPlane {
 public:
  VRKMathPlane() = default;  // z = 0
  VRKMathPlane(const VRKMathPoint& origin, const VRKMathVector& normal);
  VRKMathPlane(const VRKMathPoint& origin, const VRKMathVector& direction1, const VRKMathVector& direction2);
  VRKMathPlane(const VRKMathPoint& p1, const VRKMathPoint& p2, const VRKMathPoint& p3);
  // First direction from p1 to p2. False when the points lie on one line (height over the longest side at
  // most 1e-9 of that side); the frame is sound even then.
  bool Set(const VRKMathPoint& p1, const VRKMathPoint& p2, const VRKMathPoint& p3);

  const VRKMathPoint& GetOrigin() const { return m_Origin; }
  const VRKMathVector& GetNormal() const { return m_Normal; }
  const VRKMathVector& GetFirstDirection() const { return m_First; }
  const VRKMathVector& GetSecondDirection() const { return m_Second; }

  double GetHeight(const VRKMathPoint& p) const {
    return Dot(p - m_Origin, m_Normal);
  }  // signed, along the normal
  double DistanceTo(const VRKMathPoint& p) const { return std::abs(GetHeight(p)); }
  VRKMathPoint Project(const VRKMathPoint& p) const { return p - GetHeight(p) * m_Normal; }
  void Project(const VRKMathPoint& p, double& u, double& v) const {  // coordinates in the plane
    const VRKMathVector d = p - m_Origin;
    u = Dot(d, m_First);
    v = Dot(d, m_Second);
  }
  VRKMathPoint EvalPoint(double u, double v) const { return m_Origin + (u * m_First + v * m_Second); }

 private:
  void SetFrame(const VRKMathVector& first, const VRKMathVector& normal);

  VRKMathPoint m_Origin;
  VRKMathVector m_First{1, 0, 0}, m_Second{0, 1, 0}, m_Normal{0, 0, 1};
};

// Origin and three directions, kept as given.
struct VRKMathAxis {
  VRKMathPoint origin;
  VRKMathVector first{1, 0, 0}, second{0, 1, 0}, third{0, 0, 1};
};

// A line with a parameter: 0 and 1 at the two points of Set, or a length along the direction of SetDirection.
class VRK_EXPORT VRKMathLine {
 public:
  bool Set(const VRKMathPoint& start, const VRKMathPoint& end);  // false: equal points
  void SetOrigin(const VRKMathPoint& origin) { m_Origin = origin; }
  void SetDirection(const VRKMathVector& direction);
  double GetScale() const { return m_Scale; }  // length of one parameter unit

  VRKMathPoint EvalPoint(double t) const { return m_Origin + t * m_Scale * m_Direction; }
  double Project(const VRKMathPoint& p) const;     // parameter, not clamped
  double DistanceTo(const VRKMathPoint& p) const;  // to the whole line
  // 1 when the lines come within the tolerance of each other at parameters in [−range, range]; parallel
  // lines: 0.
  int Intersect(const VRKMathLine& other, double range, double tolerance, double& onOther,
                double& onThis) const;

 private:
  VRKMathPoint m_Origin;
  VRKMathVector m_Direction{1, 0, 0};
  double m_Scale = 1;
};
