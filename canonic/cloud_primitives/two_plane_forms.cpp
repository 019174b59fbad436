/*
 * Builds a cylinder or a sphere from just two planes, each given by an origin and a normal. The
 * normals are taken as lines that lead to the centre, and the radius is the mean distance from
 * there to the origins. The cylinder first moves the second origin into the plane across its axis.
 */
#include "cloud_primitives/two_plane_forms.h"

namespace {

bool AreNearlyParallel(const VRKMathVector& a, const VRKMathVector& b) {
  constexpr double kSmallestAngle = 0.1;
  const double angle = a.AngleTo(b);
  return angle <= kSmallestAngle || 180 - angle <= kSmallestAngle;
}

// Where the normals through the two origins come nearest to each other.
std::optional<SphereValues> FindCentre(const PlaneValues& plane1, const PlaneValues& plane2) {
  VRKMathLine line1, line2;
  line1.Set(plane1.origin, plane1.origin + plane1.normal);
  line2.Set(plane2.origin, plane2.origin + plane2.normal);
  double on1 = 0, on2 = 0;
  if (line1.Intersect(line2, VRKMathInfinite, VRKMathInfinite, on2, on1) != 1) return std::nullopt;
  const VRKMathPoint centre = Lerp(line1.EvalPoint(on1), line2.EvalPoint(on2), 0.5);
  return SphereValues{centre, (centre.DistanceTo(plane1.origin) + centre.DistanceTo(plane2.origin)) / 2};
}

}  // namespace

std::optional<CylinderValues> RansacCylinder(const PlaneValues& plane1, const PlaneValues& plane2) {
  if (AreNearlyParallel(plane1.normal, plane2.normal)) return std::nullopt;
  const VRKMathVector axis = Cross(plane1.normal, plane2.normal).Normalized();
  const VRKMathPlane across(plane1.origin, axis);
  // Origins (1,0,0) and (0,1,5) with normals along x and y give the axis z; the second origin
  // moves to (0,1,0), the centre is (0,0,0) and the radius 1.
  const auto circle = FindCentre(plane1, {across.Project(plane2.origin), plane2.normal});
  if (!circle) return std::nullopt;
  return CylinderValues{circle->centre, axis, circle->radius};
}

std::optional<SphereValues> RansacSphere(const PlaneValues& plane1, const PlaneValues& plane2) {
  if (AreNearlyParallel(plane1.normal, plane2.normal)) return std::nullopt;
  return FindCentre(plane1, plane2);
}
