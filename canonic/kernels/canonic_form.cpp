/*
 * Each question visits the variant with one function per kind of surface, and callers need not
 * know which kind they hold. Points are split into a part along the axis and one across it, and
 * normals are built from the part across. A torus also needs a choice between the two sides of its
 * ring, made in one place for both the normal and the side test. Scaling and simplifying return
 * new forms and leave the caller's as it was.
 */
#include "kernels/canonic_form.h"

namespace {

// Calls the function of the values' kind, or the last one for kinds that have none.
template <class... Functions>
struct ByKind : Functions... {
  using Functions::operator()...;
};
// Deduces the lambdas' types from the braces, as they cannot be written out.
template <class... Functions>
ByKind(Functions...) -> ByKind<Functions...>;

// Unit vector from the axis to the point; zero on the axis.
VRKMathVector GetOutwards(const VRKMathPoint& q, const VRKMathPoint& point, const VRKMathVector& axis) {
  // With the axis along z through the origin, q = (3, 0, 5) loses its part along z and gives (1,
  // 0, 0).
  const VRKMathVector u = q - point;
  return (u - Dot(u, axis) * axis).Normalized();
}

struct PlaceOnTube {
  VRKMathVector fromMiddle;  // of the tube
  bool isBeyondAxis;
};
PlaceOnTube GetPlaceOnTube(const TorusValues& torus, const VRKMathPoint& q) {
  // Both vectors start at the middle of the tube: near on the ring at q's own side, far on the
  // ring straight across the axis.
  const VRKMathVector u = q - torus.centre, outwards = GetOutwards(q, torus.centre, torus.axis),
                      near = u - torus.major * outwards, far = u + torus.major * outwards;
  // The side whose tube surface passes closer to q wins, the near one on a tie. With major 1,
  // minor 3 and q in the ring's plane 2 from the axis, near is 1 long and 2 off, far is 3 long and
  // 0 off: q lies beyond the axis.
  const bool isNear = std::abs(near.Norm() - torus.minor) <= std::abs(far.Norm() - torus.minor);
  return {isNear ? near : far, !isNear};
}

}  // namespace

double GetDistanceFromAxis(const CanonicForm& form, const VRKMathPoint& q) {
  if (const auto* sphere = std::get_if<SphereValues>(&form)) return q.DistanceTo(sphere->centre);
  // GetAxis would give a plane's normal, from which a finite but meaningless distance would come,
  // so planes must leave before the cross product.
  if (IsNothing(form) || Is<PlaneValues>(form)) return VRKMathInfinite;
  return Cross(q - GetPoint(form), GetAxis(form)).Norm();
}

VRKMathVector GetNormal(const CanonicForm& form, const VRKMathPoint& q) {
  return std::visit(
      ByKind{[](const PlaneValues& plane) { return plane.normal; },
             [&](const CylinderValues& cylinder) { return GetOutwards(q, cylinder.point, cylinder.axis); },
             [&](const TruncatedCone& cone) {
               const VRKMathVector outwards = GetOutwards(q, cone.centre1, cone.axis);
               // The normal leans back against the direction in which the radius grows: at slope 1
               // it is outwards minus axis, 45 degrees from both.
               return (outwards - cone.GetSlope() * cone.axis).Normalized();
             },
             [&](const SphereValues& sphere) { return (q - sphere.centre).Normalized(); },
             [&](const TorusValues& torus) { return GetPlaceOnTube(torus, q).fromMiddle.Normalized(); },
             [](std::monostate) { return VRKMathVector{}; }},
      form);
}

bool IsBeyondAxis(const TorusValues& torus, const VRKMathPoint& q) {
  return GetPlaceOnTube(torus, q).isBeyondAxis;
}

VRKMathVector GetAxis(const CanonicForm& form) {
  // An exact overload wins over the generic one, which is left with cylinder, cone and torus. A
  // new kind without an axis field needs its own line here.
  return std::visit(
      ByKind{[](const PlaneValues& plane) { return plane.normal; },
             [](const SphereValues&) { return VRKMathVector{}; },
             [](std::monostate) { return VRKMathVector{}; }, [](const auto& curved) { return curved.axis; }},
      form);
}

VRKMathPoint GetPoint(const CanonicForm& form) {
  return std::visit(
      ByKind{[](const PlaneValues& plane) { return plane.origin; },
             [](const CylinderValues& cylinder) { return cylinder.point; },
             [](const TruncatedCone& cone) { return cone.centre1; },
             [](std::monostate) { return VRKMathPoint{}; }, [](const auto& round) { return round.centre; }},
      form);
}

FormRadii GetRadii(const CanonicForm& form) {
  return std::visit(ByKind{[](const CylinderValues& cylinder) { return FormRadii{cylinder.radius}; },
                           [](const TruncatedCone& cone) {
                             return FormRadii{cone.radius1, cone.radius2};
                           },
                           [](const SphereValues& sphere) { return FormRadii{sphere.radius}; },
                           [](const TorusValues& torus) {
                             return FormRadii{torus.minor, torus.major};
                           },
                           [](const auto&) { return FormRadii{}; }},
                    form);
}

double GetSmallestRadius(const CanonicForm& form) {
  const auto [a, b] = GetRadii(form);
  // A 0 stands for a missing radius or for the tip of a cone. Radii 5 and 0 therefore give 5, and
  // 0 comes out only when neither is positive.
  return a > 0 && b > 0 ? std::min(a, b) : std::max(a, b);
}

double GetLargestRadius(const CanonicForm& form) {
  const auto [a, b] = GetRadii(form);
  return std::max(a, b);
}

// Works on its own copy. Only positions and lengths are multiplied; axes and normals must stay
// unit vectors.
CanonicForm Scaled(CanonicForm form, double factor) {
  const auto scale = [&](VRKMathPoint& p) { p = Scaled(p, factor); };
  const auto scaleCone = [&](TruncatedCone& cone) {
    scale(cone.centre1), scale(cone.centre2);
    cone.radius1 *= factor, cone.radius2 *= factor;
  };
  const auto scaleTorus = [&](TorusValues& torus) {
    scale(torus.centre);
    torus.minor *= factor, torus.major *= factor;
  };
  std::visit(ByKind{[&](PlaneValues& plane) { scale(plane.origin); },
                    [&](CylinderValues& cylinder) { scale(cylinder.point), cylinder.radius *= factor; },
                    scaleCone, [&](SphereValues& sphere) { scale(sphere.centre), sphere.radius *= factor; },
                    scaleTorus, [](std::monostate) {}},
             form);
  return form;
}

CanonicForm GetTrueForm(const CanonicForm& form, const TrueFormLimits& limits) {
  // A tube of radius 50 thus swallows a ring of radius below 0.5 when no limit is stated. A torus
  // with a hole stays one whatever the limit.
  constexpr double kLost = 0.01;  // of the tube
  if (const auto* torus = std::get_if<TorusValues>(&form);
      torus && !torus->HasHole() && torus->major < limits.smallestRing.value_or(kLost * torus->minor))
    return SphereValues{torus->centre, torus->minor};
  // The comparison is strict, so the default taper of 0 leaves even a cone with equal radii alone.
  // With a limit of 0.2, radii 10 and 9.9 become a cylinder of 9.95 through the point halfway.
  if (const auto* cone = std::get_if<TruncatedCone>(&form);
      cone && std::abs(cone->radius1 - cone->radius2) < limits.leastTaper)
    return CylinderValues{Lerp(cone->centre1, cone->centre2, 0.5), cone->axis,
                          (cone->radius1 + cone->radius2) / 2};
  return form;
}
