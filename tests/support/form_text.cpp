/*
 * Puts a geometric form into words. The parameters are asked for kind by kind, and a getter that
 * returns false adds nothing, so the kind need not be looked up first. The sign of an axis and,
 * for a cylinder, the point on it could be given in several equal ways and are brought to one
 * choice.
 */
#include "support/form_text.h"

#include <cmath>
#include <sstream>

namespace support {

namespace {

// Rounding noise beside the model's own digits is not worth printing.
double Tidy(double value) {
  return std::abs(value) < 1e-6 ? 0.0 : value;
}
template <class Triple>
std::string Print(const Triple& v) {
  std::ostringstream out;
  out << Tidy(v.x) << ' ' << Tidy(v.y) << ' ' << Tidy(v.z);
  return out.str();
}
// An axis has no direction of its own: let it point up, or else along +y or +x.
VRKMathVector Upwards(const VRKMathVector& axis) {
  // The tidied components decide, so an axis that is level but for noise in z is not flipped by
  // the sign of that noise.
  const double side = Tidy(axis.z) != 0 ? axis.z : Tidy(axis.y) != 0 ? axis.y : axis.x;
  return side < 0 ? -axis : axis;
}
VRKMathPoint NearestToOrigin(const VRKMathPoint& point, const VRKMathVector& axis) {
  // Takes away the part of the position that runs along the axis, which must be a unit vector for
  // this.
  return point - Dot(point - VRKMathPoint{}, axis) * axis;
}

}  // namespace

std::string GetKindName(const VRKPolyGeometricForm& form) {
  switch (form.GetType()) {
    case VRKPolyGeometricForm::Plane:
      return "plane";
    case VRKPolyGeometricForm::Cylinder:
      return "cylinder";
    case VRKPolyGeometricForm::Cone:
      return "cone";
    case VRKPolyGeometricForm::Sphere:
      return "sphere";
    case VRKPolyGeometricForm::Torus:
      return "torus";
    case VRKPolyGeometricForm::Fillet:
      return "fillet";
    case VRKPolyGeometricForm::FreeSurface:
      return "free surface";
    default:
      return "no form";
  }
}

std::string DescribeParameters(const VRKPolyGeometricForm& form) {
  std::ostringstream out;
  VRKMathPoint p, q;
  VRKMathVector d;
  double r = 0, s = 0;
  if (form.GetPlaneParameters(p, d)) out << " normal " << Print(Upwards(d)) << " point " << Print(p);
  if (form.GetCylinderParameters(p, d, r))
    out << " radius " << r << " axis " << Print(Upwards(d)) << " point " << Print(NearestToOrigin(p, d));
  if (form.GetConeParameters(p, q, d, r, s)) {
    // Radii of 5 at p and 3 at q, 10 further along d, give a slope of 0.2, a half-angle of 11.3
    // degrees and a tip 25 beyond p.
    const double slope = (r - s) / Dot(q - p, d);
    out << " half-angle " << std::abs(std::atan(slope)) * VRKRadianToDegree << " axis " << Print(Upwards(d))
        << " tip " << Print(p + r / slope * d);
  }
  if (form.GetSphereParameters(p, r)) out << " radius " << r << " centre " << Print(p);
  if (form.GetTorusParameters(p, d, r, s))
    out << " radii " << s << ' ' << r << " axis " << Print(Upwards(d)) << " centre " << Print(p);
  if (form.GetFilletParameters(r)) out << " radius " << r;
  return out.str();
}

}  // namespace support
