#include "kernels/form_fits.h"

#include <algorithm>
#include <cmath>

#include "kernels/fit_solver.h"
#include "math/circle.h"
#include "math/plane.h"

namespace {

// The cylinder of an axis' direction that fits best.
std::optional<FormValues> FitAcross(const FitPoints& points, const VRKMathVector& axis) {
  const VRKMathPlane section(VRKMathPoint{}, axis);
  std::vector<VRKMathPoint2D> uv;
  for (const VRKMathPoint& p : points.GetSample()) {
    VRKMathPoint2D& q = uv.emplace_back();
    section.Project(p, q.x, q.y);
  }
  const auto circle = VRKFitCircle(uv);
  if (!circle) return std::nullopt;
  return TransformBack(
      FormValues(section.EvalPoint(circle->centre.x, circle->centre.y), axis.Normalized(), circle->radius),
      points);
}

}  // namespace

CylinderValues WithPointNear(const FitPoints& points, CylinderValues cylinder) {
  constexpr double kExtent = 30;  // of the transformed points
  const double along = Dot(points.GetCentre() - cylinder.point, cylinder.axis);
  if (std::abs(along) * points.GetScale() > kExtent) cylinder.point += along * cylinder.axis;
  return cylinder;
}

std::optional<CylinderValues> FitCylinder(const FitPoints& points, const CylinderValues& start,
                                          int iterationLimit) {
  const auto& [point, axis, radius] = start;
  const auto fit = FitFreeValues(ObjCylinder, points, FormValues(point, axis, radius), iterationLimit);
  if (!fit) return std::nullopt;
  const ObjectiveKind objective = GetObjectiveKind(ObjCylinder, false);
  RefinedForm best = RefineForm(objective, points, *fit);
  // The length of the axis is free in the engine: on two rows of points it may turn the axis by 90 degrees.
  // Two rows of three even lie on a second cylinder, so among exact ones that near the start is taken.
  constexpr double kExactSquare = 1e-9;  // mean square residual, the points filling a box of diagonal 30
  const double exact = kExactSquare * static_cast<double>(points.GetPoints().size());
  if (const auto across = FitAcross(points, axis))
    if (const RefinedForm other = RefineForm(objective, points, *across);
        other.value < std::max(best.value, exact))
      best = other;
  // Beyond, distances from the surface are lost in the rounding of the radius: points in one plane would lie
  // on it.
  constexpr double kWidest = 1e9;  // in the scale of the fit, where the points fill a box of diagonal 30
  const double found = std::abs(best.form[Slot::Radius]);
  if (found * points.GetScale() > kWidest) return std::nullopt;
  return WithPointNear(points, {best.form.GetPoint(), best.form.GetAxis().Normalized(), found});
}

std::optional<ConeValues> FitCone(const FitPoints& points, const ConeValues& start, int iterationLimit) {
  FormValues form(start.apex, start.axis, 0);
  form[Slot::HalfAngle] = start.halfAngle;
  const auto fit = FitFreeValues(ObjCone, points, form, iterationLimit);
  if (!fit) return std::nullopt;
  return ConeValues{fit->GetPoint(), fit->GetAxis().Normalized(), (*fit)[Slot::HalfAngle]};
}

std::optional<SphereValues> FitSphere(const FitPoints& points, const SphereValues& start,
                                      int iterationLimit) {
  const auto fit =
      FitFreeValues(ObjSphere, points, FormValues(start.centre, {}, start.radius), iterationLimit);
  if (!fit) return std::nullopt;
  const FormValues best = RefineForm(GetObjectiveKind(ObjSphere, false), points, *fit).form;
  return SphereValues{best.GetPoint(), std::abs(best[Slot::Radius])};
}

std::optional<TorusValues> FitTorus(const FitPoints& points, const TorusValues& start, int iterationLimit) {
  FormValues form(start.centre, start.axis, start.major);
  form[Slot::MinorRadius] = start.minor;
  const auto fit = FitFreeValues(ObjTorus, points, form, iterationLimit);
  if (!fit) return std::nullopt;
  const FormValues best = RefineTorus(GetObjectiveKind(ObjTorus, false), points, *fit, form);
  return TorusValues{best.GetPoint(), best.GetAxis().Normalized(), std::abs(best[Slot::MinorRadius]),
                     std::abs(best[Slot::Radius])};
}

std::optional<TruncatedCone> Truncate(const ConeValues& cone, std::span<const VRKMathPoint> points) {
  double low = VRKMathInfinite, high = -VRKMathInfinite;  // positions along the axis, from the apex
  for (const VRKMathPoint& p : points) {
    const double height = Dot(p - cone.apex, cone.axis);
    low = std::min(low, height);
    high = std::max(high, height);
  }
  const double wide = high + low > 0 ? high : low;
  const double narrow = wide > 0 ? std::max(low, 0.0) : std::min(high, 0.0);
  const double slope = std::abs(std::tan(cone.halfAngle));
  const TruncatedCone truncated{cone.apex + wide * cone.axis, cone.apex + narrow * cone.axis, cone.axis,
                                std::abs(wide) * slope, std::abs(narrow) * slope};
  if (points.empty() || truncated.GetHeight() == 0) return std::nullopt;
  return truncated;
}
