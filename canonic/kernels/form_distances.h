/*
 * Packs loose points, axes and radii into the value types of the forms and hands them to
 * GetDistance, so that both ways of calling share one formula. Nothing is checked or normalised
 * here.
 */
#pragma once

#include "kernels/canonic_form.h"

// GetDistance for callers whose values stand apart.

inline double DistanceToCylinder(const VRKMathPoint& q, double radius, const VRKMathPoint& point,
                                 const VRKMathVector& axis) {
  return GetDistance(CylinderValues{point, axis, radius}, q);
}

// Two circles at one place along the axis make no cone: its callers refuse it first.
inline bool HasConeHeight(const VRKMathPoint& centre1, const VRKMathPoint& centre2,
                          const VRKMathVector& axis) {
  // Only the part along the axis counts: circles shifted by (1, 0, 0) across an axis (0, 0, 1)
  // give 0 and are refused. Either order of the circles passes.
  return Dot(centre2 - centre1, axis) != 0;
}

// radius1 belongs to centre1 and radius2 to centre2.
inline double DistanceToCone(const VRKMathPoint& q, double radius1, double radius2,
                             const VRKMathPoint& centre1, const VRKMathPoint& centre2,
                             const VRKMathVector& axis) {
  return GetDistance(TruncatedCone{centre1, centre2, axis, radius1, radius2}, q);
}

inline double DistanceToSphere(const VRKMathPoint& q, double radius, const VRKMathPoint& centre) {
  return GetDistance(SphereValues{centre, radius}, q);
}

// The minor radius comes first; swapped radii would still compile.
inline double DistanceToTorus(const VRKMathPoint& q, double minor, double major, const VRKMathPoint& centre,
                              const VRKMathVector& axis) {
  return GetDistance(TorusValues{centre, axis, minor, major}, q);
}

inline double DistanceToPlane(const VRKMathPoint& q, const VRKMathPoint& origin,
                              const VRKMathVector& normal) {
  return GetDistance(PlaneValues{origin, normal}, q);
}
