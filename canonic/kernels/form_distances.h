#pragma once

#include <algorithm>
#include <cmath>

#include "math/vector.h"

// Distances of a point to the surface of a form; axes and normals are unit vectors.

inline double DistanceToCylinder(const VRKMathPoint& q, double radius, const VRKMathPoint& point,
                                 const VRKMathVector& axis) {
  return std::abs(Cross(q - point, axis).Norm() - radius);
}

// Two circles at one place along the axis make no cone: its callers refuse it first.
inline bool HasConeHeight(const VRKMathPoint& centre1, const VRKMathPoint& centre2,
                          const VRKMathVector& axis) {
  return Dot(centre2 - centre1, axis) != 0;
}

// Measured across the axis, not across the surface.
inline double DistanceToCone(const VRKMathPoint& q, double radius1, double radius2,
                             const VRKMathPoint& centre1, const VRKMathPoint& centre2,
                             const VRKMathVector& axis) {
  const VRKMathVector u = q - centre1;
  const double height = Dot(centre2 - centre1, axis), t = Dot(u, axis);
  return std::abs(Cross(u, axis).Norm() - (radius1 + t * (radius2 - radius1) / height));
}

inline double DistanceToSphere(const VRKMathPoint& q, double radius, const VRKMathPoint& centre) {
  return std::abs(q.DistanceTo(centre) - radius);
}

// Where the tube is wider than the ring (domed heads of screws), its far side reaches across the axis and is
// part of the torus too.
inline double DistanceToTorus(const VRKMathPoint& q, double minor, double major, const VRKMathPoint& centre,
                              const VRKMathVector& axis) {
  const VRKMathVector u = q - centre;
  const double height = Dot(u, axis), fromAxis = (u - height * axis).Norm();
  return std::min(std::abs(std::hypot(fromAxis - major, height) - minor),
                  std::abs(std::hypot(fromAxis + major, height) - minor));
}

inline double DistanceToPlane(const VRKMathPoint& q, const VRKMathPoint& origin,
                              const VRKMathVector& normal) {
  return std::abs(Dot(q - origin, normal));
}
