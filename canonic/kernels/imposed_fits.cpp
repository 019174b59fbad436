/*
 * Fits forms of which some values are prescribed. Each fit picks the objective that leaves just
 * the other values free, merges imposed and start values into one FormValues and runs the engine
 * with a refinement after it. Imposed values are then copied from the input into the result, not
 * read back from the fit, so they return unchanged. The last two functions turn raw numbers of
 * callers into the optional values that the fits take.
 */
#include "kernels/imposed_fits.h"

#include <cmath>

#include "kernels/cone_section.h"
#include "kernels/fit_solver.h"

namespace {

// The last steps keep noisy arcs from shrinking, as in the free fits.
std::optional<FormValues> Fit(int kind, const FitPoints& points, const FormValues& start,
                              bool hasAxisPoint = false) {
  // The refinement starts from this result, so a failure here ends the fit.
  const auto fit = FitFreeValues(kind, points, start, kIterationLimit, hasAxisPoint);
  if (!fit) return std::nullopt;
  const ObjectiveKind objective = GetObjectiveKind(kind, hasAxisPoint);
  return objective.family == FormFamily::Torus ? RefineTorus(objective, points, *fit, start)
                                               : RefineForm(objective, points, *fit).form;
}

}  // namespace

std::optional<CylinderValues> FitCylinder(const FitPoints& points, const ImposedCylinder& imposed,
                                          const CylinderValues& start) {
  // A point without an axis is solved in two rounds: a free fit supplies the axis, or the start
  // does if that fails, and the second call then has both. It cannot come back to this branch,
  // because its axis is set.
  if (!imposed.axis && imposed.axisPoint) {
    const auto free = FitCylinder(points, start);
    return FitCylinder(points, {.axis = free ? free->axis : start.axis, .axisPoint = imposed.axisPoint},
                       start);
  }
  if (!imposed.axis && !imposed.radius) return FitCylinder(points, start);
  // A point on the axis outranks an imposed radius. With axis, point and radius 5 all given, the 5
  // is ignored and the radius is fitted from start.radius.
  const bool isRadiusFree = imposed.axisPoint || !imposed.radius;
  const int kind = !imposed.axis  ? ObjCylinderImposedRadius
                   : isRadiusFree ? ObjCylinderImposedAxis
                                  : ObjCylinderImposedAxisRadius;
  const FormValues form(imposed.axisPoint.value_or(start.point), imposed.axis.value_or(start.axis),
                        isRadiusFree ? start.radius : *imposed.radius);
  const auto fit = Fit(kind, points, form, imposed.axisPoint.has_value());
  if (!fit) return std::nullopt;
  const VRKMathVector axis = imposed.axis ? *imposed.axis : fit->GetAxis().Normalized();
  // The fit may end at a negative radius, which describes the same cylinder.
  const double radius = isRadiusFree ? std::abs((*fit)[Slot::Radius]) : *imposed.radius;
  if (imposed.axisPoint) return CylinderValues{*imposed.axisPoint, axis, radius};
  // The point of a cylinder can slide along its axis without changing the form, so only a fitted
  // one is moved; an imposed one returns as given.
  return WithPointNear(points, {fit->GetPoint(), axis, radius});
}

std::optional<SphereValues> FitSphereOfRadius(const FitPoints& points, double radius,
                                              const VRKMathPoint& startCentre) {
  // The empty axis is no obstacle, since FitFreeValues asks spheres for none.
  const auto fit = Fit(ObjSphereImposedRadius, points, FormValues(startCentre, {}, radius));
  if (!fit) return std::nullopt;
  return SphereValues{fit->GetPoint(), radius};
}

std::optional<ConeValues> FitConeAlong(const FitPoints& points, const VRKMathVector& axis,
                                       const VRKMathPoint& startApex, double startHalfAngle) {
  FormValues start(startApex, axis, 0);
  start[Slot::HalfAngle] = startHalfAngle;
  const auto fit = FitFreeValues(ObjConeImposedAxis, points, start, kIterationLimit);
  if (!fit) return std::nullopt;
  // At a tip alone on the axis the engine's residuals fade.
  const auto refined = FitProfile(Transform(*fit, points), points);
  // The profile fit works in the coordinates of the point set, hence the way there and back. Where
  // it finds nothing, the engine's cone stands.
  const FormValues cone = refined ? TransformBack(*refined, points) : *fit;
  return ConeValues{cone.GetPoint(), axis, cone[Slot::HalfAngle]};
}

std::optional<TorusValues> FitTorus(const FitPoints& points, const ImposedTorus& imposed,
                                    const TorusValues& start) {
  constexpr std::array kWithAxis{ObjTorus_I, ObjTorus_I_r, ObjTorus_I_R, ObjTorus_I_R_r};
  constexpr std::array kWithoutAxis{ObjTorus, ObjTorus_r, ObjTorus_R, ObjTorus_R_r};
  // Index into both tables: 2 for an imposed major radius plus 1 for an imposed minor one. The
  // major alone gives 2, ObjTorus_I_R or ObjTorus_R, so the order of the entries must stay.
  const std::size_t radii = (imposed.major ? 2 : 0) + (imposed.minor ? 1 : 0);
  const FormValues form(start.centre, imposed.axis.value_or(start.axis), imposed.major.value_or(start.major),
                        imposed.minor.value_or(start.minor));
  const auto fit = Fit(imposed.axis ? kWithAxis[radii] : kWithoutAxis[radii], points, form);
  if (!fit) return std::nullopt;
  return TorusValues{fit->GetPoint(), imposed.axis ? *imposed.axis : fit->GetAxis().Normalized(),
                     imposed.minor ? *imposed.minor : std::abs((*fit)[Slot::MinorRadius]),
                     imposed.major ? *imposed.major : std::abs((*fit)[Slot::Radius])};
}

std::optional<VRKMathVector> GetImposedDirection(const VRKMathVector& direction,
                                                 const VRKTolerance& tolerance) {
  constexpr double kLongest = 0.001;                  // that may count as none
  const VRKMathVector unit = direction.Normalized();  // zero when the length is not finite
  // The limit is the smaller of resolution and 0.001: at a resolution of 0.01 a vector of length
  // 0.005 still counts. The negated comparison also refuses a length that is not a number.
  if (!(direction.Norm() > std::min(tolerance.GetResolution(), kLongest)) || unit == VRKMathVector{})
    return std::nullopt;
  return unit;
}

std::optional<double> GetImposedRadius(double radius, const VRKTolerance& tolerance) {
  // The negated comparison refuses a radius that is not a number; infinity passes it and needs the
  // second test.
  if (!(radius > tolerance.GetResolution()) || !std::isfinite(radius)) return std::nullopt;
  return radius;
}
