#pragma once

#include <algorithm>
#include <cmath>
#include <optional>
#include <variant>

#include "math/vector.h"

// The surface on which triangles or points lie, as one value, with every question that the library asks about
// it. A further kind of surface is one more struct with its functions here.
//
//   CanonicForm form = CylinderValues{point, axis, radius};
//   if (const auto* cylinder = std::get_if<CylinderValues>(&form)) use(cylinder->radius);
//   double off = GetDistance(form, p);
//
// Axes and normals are unit vectors.

struct PlaneValues {
  VRKMathPoint origin;
  VRKMathVector normal;
};
struct CylinderValues {
  VRKMathPoint point;  // on the axis
  VRKMathVector axis;
  double radius = 0;
};
// A cone between the two circles at the ends of the points; fits give the larger one first.
struct TruncatedCone {
  VRKMathPoint centre1, centre2;
  VRKMathVector axis;
  double radius1 = 0, radius2 = 0;

  // Two circles at one place along the axis make no cone.
  double GetHeight() const { return Dot(centre2 - centre1, axis); }
  // By how much the radius grows along the axis.
  double GetSlope() const { return (radius2 - radius1) / GetHeight(); }
  double GetRadiusAt(const VRKMathPoint& q) const {  // beside it, along the axis
    return radius1 + GetSlope() * Dot(q - centre1, axis);
  }
};
struct SphereValues {
  VRKMathPoint centre;
  double radius = 0;
};
struct TorusValues {
  VRKMathPoint centre;
  VRKMathVector axis;
  double minor = 0, major = 0;  // of the tube, which may be the wider one, and of the ring

  // Else the tube reaches across the axis, as on the domed head of a screw.
  bool HasHole() const { return major > minor; }
  // The ring at the corner of a plate may be smaller than its tube. Of a fit to a few triangles, much smaller
  // ones are those of balls; a form that is known stays a torus for longer (GetTrueForm).
  bool HasRing() const { return major > 0.1 * minor; }
};

using CanonicForm =
    std::variant<std::monostate, PlaneValues, CylinderValues, TruncatedCone, SphereValues, TorusValues>;

template <class Values>
bool Is(const CanonicForm& form) {
  return std::holds_alternative<Values>(form);
}
inline bool IsNothing(const CanonicForm& form) {
  return Is<std::monostate>(form);
}

// Height of a point above the surface, across it; negative inside, and on a plane's back. Infinite for
// nothing.
inline double GetHeight(const PlaneValues& plane, const VRKMathPoint& q) {
  return Dot(q - plane.origin, plane.normal);
}
inline double GetHeight(const CylinderValues& cylinder, const VRKMathPoint& q) {
  return Cross(q - cylinder.point, cylinder.axis).Norm() - cylinder.radius;
}
inline double GetHeight(const TruncatedCone& cone, const VRKMathPoint& q) {  // infinite without height
  if (cone.GetHeight() == 0) return VRKMathInfinite;
  const double slope = cone.GetSlope(), fromAxis = Cross(q - cone.centre1, cone.axis).Norm();
  return (fromAxis - cone.GetRadiusAt(q)) / std::sqrt(1 + slope * slope);
}
inline double GetHeight(const SphereValues& sphere, const VRKMathPoint& q) {
  return q.DistanceTo(sphere.centre) - sphere.radius;
}
// The far side of a torus without a hole, beyond its axis, is part of it too.
inline double GetHeight(const TorusValues& torus, const VRKMathPoint& q) {
  const VRKMathVector u = q - torus.centre;
  const double height = Dot(u, torus.axis), fromAxis = (u - height * torus.axis).Norm();
  const auto getHeightAt = [&](double fromRing) {
    return std::sqrt(fromRing * fromRing + height * height) - torus.minor;
  };
  const double near = getHeightAt(fromAxis - torus.major);
  if (torus.HasHole()) return near;
  const double far = getHeightAt(fromAxis + torus.major);
  return std::abs(near) <= std::abs(far) ? near : far;
}
inline double GetHeight(std::monostate, const VRKMathPoint&) {
  return VRKMathInfinite;
}
// In a loop over many points, visit the form once outside of it.
inline double GetHeight(const CanonicForm& form, const VRKMathPoint& q) {
  return std::visit([&](const auto& values) { return GetHeight(values, q); }, form);
}

// Distance of a point from the surface.
template <class Form>
double GetDistance(const Form& form, const VRKMathPoint& q) {
  return std::abs(GetHeight(form, q));
}

// From the axis, of a sphere from its centre; infinite for nothing and for planes.
double GetDistanceFromAxis(const CanonicForm& form, const VRKMathPoint& q);
// Of the surface beside the point, outwards; a plane's own. Zero for nothing.
VRKMathVector GetNormal(const CanonicForm& form, const VRKMathPoint& q);
// Whether the surface beside a point is the far side of a wide tube, which reaches across the axis.
bool IsBeyondAxis(const TorusValues& torus, const VRKMathPoint& q);

VRKMathVector GetAxis(const CanonicForm& form);  // a plane's normal; zero for spheres and nothing
VRKMathPoint GetPoint(const CanonicForm& form);  // on the axis: the centre, if there is one; a plane's origin

// In the order of the fields; 0 where a form has none.
struct FormRadii {
  double first = 0, second = 0;
};
FormRadii GetRadii(const CanonicForm& form);
double GetSmallestRadius(const CanonicForm& form);  // of those that are not 0
double GetLargestRadius(const CanonicForm& form);

// The same point and form when all coordinates are multiplied.
inline VRKMathPoint Scaled(const VRKMathPoint& p, double factor) {
  return {factor * p.x, factor * p.y, factor * p.z};
}
CanonicForm Scaled(CanonicForm form, double factor);

// What a form is in truth: a torus whose ring is lost in its tube is a sphere, a cone whose radii differ by
// less than `leastTaper` a cylinder. All others stay as they are.
struct TrueFormLimits {
  std::optional<double> smallestRing = {};  // radius; a hundredth of the tube's where none is stated
  double leastTaper = 0;
};
CanonicForm GetTrueForm(const CanonicForm& form, const TrueFormLimits& limits = {});
