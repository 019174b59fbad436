/*
 * Turns the number of an objective into a family of forms and a list of free slots, and computes
 * the residual of one point with its derivative by every slot. FitProblem picks from that
 * derivative the columns of its own unknowns, so the formulas here need not know which slots are
 * fixed. Neither function keeps any state.
 */
#include "kernels/fit_objective.h"

ObjectiveKind GetObjectiveKind(int kind, bool hasImposedAxisPoint) {
  using enum FormFamily;
  constexpr Slot R = Slot::Radius, r = Slot::MinorRadius, angle = Slot::HalfAngle;
  // Scalars come first, then the three slots of the point, then those of the axis. The slots of a
  // triple must stay together and in this order, because FitProblem looks up the first and takes
  // the next two for granted. ObjTorus thus has 2 + 3 + 3 = 8 unknowns.
  const auto unknowns = [](std::vector<Slot> scalars, bool point, bool axis) {
    if (point) scalars.insert(scalars.end(), {Slot::PointX, Slot::PointY, Slot::PointZ});
    if (axis) scalars.insert(scalars.end(), {Slot::AxisX, Slot::AxisY, Slot::AxisZ});
    return scalars;
  };
  switch (kind) {
    case ObjCylinder:
      return {Cylinder, unknowns({R}, true, true)};
    case ObjCone:
      return {Cone, unknowns({angle}, true, true)};
    case ObjSphere:
      return {Sphere, unknowns({R}, true, false)};
    case ObjTorus:
      return {Torus, unknowns({R, r}, true, true)};
    case ObjCylinderImposedRadius:
      return {Cylinder, unknowns({}, true, true)};
    case ObjCylinderImposedAxis:
      return {Cylinder, unknowns({R}, !hasImposedAxisPoint, false)};
    case ObjCylinderImposedAxisRadius:
      return {Cylinder, unknowns({}, true, false)};
    case ObjSphereImposedRadius:
      return {Sphere, unknowns({}, true, false)};
    case ObjConeImposedAxis:
      return {Cone, unknowns({angle}, true, false)};
    case ObjConeImposedAngle:
      return {Cone, unknowns({}, true, true)};
    case ObjConeImposedAxisAngle:
      return {Cone, unknowns({}, true, false)};
    case ObjTorus_I_R_r:
      return {Torus, unknowns({}, true, false)};
    case ObjTorus_I_R:
      return {Torus, unknowns({r}, true, false)};
    case ObjTorus_I_r:
      return {Torus, unknowns({R}, true, false)};
    case ObjTorus_I:
      return {Torus, unknowns({R, r}, true, false)};
    case ObjTorus_R_r:
      return {Torus, unknowns({}, true, true)};
    case ObjTorus_R:
      return {Torus, unknowns({r}, true, true)};
    case ObjTorus_r:
      return {Torus, unknowns({R}, true, true)};
    default:
      return {Sphere, {}};
  }
}

double GetResidual(FormFamily family, const FormValues& form, const VRKMathPoint& q,
                   std::array<double, kNbSlots>& derivative) {
  // The axis is used as it stands, without being normalised, so t is a length along it only while
  // d has length 1. The derivatives by the axis include the effect of a change in its length.
  const VRKMathVector u = q - form.GetPoint(), d = form.GetAxis();
  const double t = Dot(u, d), uu = u.SquareNorm();
  const double R = form[Slot::Radius], r = form[Slot::MinorRadius];

  double residual = 0, byRadius = 0, byMinor = 0, byAngle = 0, bySlope = 0;
  VRKMathVector byPoint, byAxis;
  switch (family) {
    case FormFamily::Cylinder: {
      // A shift along d changes t and, through the slope, the radius as well; `along` joins both
      // effects for the derivatives by point and axis. With slope 0 it is just t.
      const double slope = form[Slot::Slope], radius = R + slope * t, along = t + slope * radius;
      residual = uu - t * t - radius * radius;
      byRadius = -2 * radius;
      bySlope = -2 * t * radius;
      byPoint = -2 * u + 2 * along * d;
      byAxis = -2 * along * u;
      break;
    }
    case FormFamily::Cone: {
      const double cosine = std::cos(form[Slot::HalfAngle]), sine = std::sin(form[Slot::HalfAngle]);
      // Since t is squared, u and −u give the same residual: both halves of the double cone count
      // as surface.
      residual = uu * cosine * cosine - t * t;
      byAngle = -2 * uu * sine * cosine;
      byPoint = -2 * cosine * cosine * u + 2 * t * d;
      byAxis = -2 * t * u;
      break;
    }
    case FormFamily::Sphere:
      residual = uu - R * R;
      byRadius = -2 * R;
      byPoint = -2 * u;
      break;
    case FormFamily::Torus: {
      // W is the squared distance from the axis. With R = 5, r = 1 and a point in the middle plane
      // 6 from the axis, S = 36 + 25 − 1 = 60 and W = 36, so the residual is 3600 − 100 · 36 = 0.
      const double S = uu + R * R - r * r, W = uu - t * t;
      residual = S * S - 4 * R * R * W;
      byRadius = 4 * R * S - 8 * R * W;
      byMinor = -4 * r * S;
      byPoint = -4 * S * u - 4 * R * R * (-2 * u + 2 * t * d);
      byAxis = 8 * R * R * t * u;
      break;
    }
  }
  // The order must be that of Slot, because callers index the array by it.
  derivative = {byRadius,  byMinor,  byAngle,  byPoint.x, byPoint.y,
                byPoint.z, byAxis.x, byAxis.y, byAxis.z,  bySlope};
  return residual;
}
