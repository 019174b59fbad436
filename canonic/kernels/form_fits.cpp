#include "kernels/form_fits.h"

#include <algorithm>
#include <cmath>

#include "kernels/form_distances.h"
#include "math/circle.h"
#include "math/plane.h"

namespace {

// Runs the engine from x. With an axis, which stands last, x must give a direction before and after.
template <std::size_t N>
bool Fit(VRKPolyLBFGSObjective kind, const FitPoints& points, std::array<double, N>& x, int iterationLimit) {
  const auto hasDirection = [&] {
    return kind == ObjSphere || VRKMathVector{x[N - 3], x[N - 2], x[N - 1]}.Normalized() != VRKMathVector{};
  };
  if (!hasDirection()) return false;
  VRKPolyLBFGSMinimizer::Limits limits;
  limits.iterationLimit = iterationLimit;
  int status = 0;
  VRKPolyLBFGSMinimizer().Minimize(kind, points, x, limits, status);
  return status >= 0 && hasDirection() &&
         std::all_of(x.begin(), x.end(), [](double value) { return std::isfinite(value); });
}

// Last steps, on residuals that do not grow with the radius.
struct Refined {
  FormValues form;
  double value = 0;
};
Refined Refine(int kind, const FitPoints& points, const FormValues& start) {
  const ObjectiveKind objective = GetObjectiveKind(kind, false);
  const FormValues transformed = Transform(start, points);
  const FitProblem problem(objective.family, objective.unknowns, transformed, points,
                           FitProblem::Residual::PerRadius);
  Unknowns y = problem.GetUnknowns(transformed);
  const double value = Polish(problem, y);
  return {TransformBack(problem.GetForm(y), points), value};
}

FormValues GetForm(const VRKMathPoint& point, const VRKMathVector& axis, double radius) {
  FormValues form;
  form.SetPoint(point);
  form.SetAxis(axis);
  form[Slot::Radius] = radius;
  return form;
}

// The cylinder of an axis' direction that fits best.
std::optional<FormValues> FitAcross(const FitPoints& points, const VRKMathVector& axis) {
  const VRKMathPlane section(VRKMathPoint{}, axis);
  std::vector<VRKMathPoint2D> uv;
  for (const VRKMathPoint& p : points.GetSample()) {
    VRKMathPoint2D& q = uv.emplace_back();
    section.Project(p, q.x, q.y);
  }
  const auto circle = VRKFitCircle(uv);
  if (!circle || circle->radius == 0) return std::nullopt;
  return TransformBack(
      GetForm(section.EvalPoint(circle->centre.x, circle->centre.y), axis.Normalized(), circle->radius),
      points);
}

}  // namespace

std::optional<CylinderValues> FitCylinder(const FitPoints& points, const CylinderValues& start,
                                          int iterationLimit) {
  const auto& [p, d, r] = start;
  std::array x{r, p.x, p.y, p.z, d.x, d.y, d.z};
  if (!Fit(ObjCylinder, points, x, iterationLimit)) return std::nullopt;
  Refined best = Refine(ObjCylinder, points, GetForm({x[1], x[2], x[3]}, {x[4], x[5], x[6]}, x[0]));
  // The length of the axis is free in the engine: on two rows of points it may turn the axis by 90 degrees.
  // Two rows of three even lie on a second cylinder, so among exact ones that near the start is taken.
  constexpr double kExact = 1e-9;  // mean square residual, the points filling a box of diagonal 30
  const double exact = kExact * static_cast<double>(points.GetPoints().size());
  if (const auto across = FitAcross(points, d))
    if (const Refined other = Refine(ObjCylinder, points, *across); other.value < std::max(best.value, exact))
      best = other;
  return CylinderValues{best.form.GetPoint(), best.form.GetAxis().Normalized(),
                        std::abs(best.form[Slot::Radius])};
}

std::optional<ConeValues> FitCone(const FitPoints& points, const ConeValues& start, int iterationLimit) {
  const auto& [p, d, angle] = start;
  std::array x{angle, p.x, p.y, p.z, d.x, d.y, d.z};
  if (!Fit(ObjCone, points, x, iterationLimit)) return std::nullopt;
  return ConeValues{{x[1], x[2], x[3]}, VRKMathVector{x[4], x[5], x[6]}.Normalized(), x[0]};
}

std::optional<SphereValues> FitSphere(const FitPoints& points, const SphereValues& start,
                                      int iterationLimit) {
  const auto& [p, r] = start;
  std::array x{r, p.x, p.y, p.z};
  if (!Fit(ObjSphere, points, x, iterationLimit)) return std::nullopt;
  const FormValues best = Refine(ObjSphere, points, GetForm({x[1], x[2], x[3]}, {}, x[0])).form;
  return SphereValues{best.GetPoint(), std::abs(best[Slot::Radius])};
}

std::optional<TorusValues> FitTorus(const FitPoints& points, const TorusValues& start, int iterationLimit) {
  const auto& [p, d, minor, major] = start;
  const auto getForm = [](const VRKMathPoint& centre, const VRKMathVector& axis, double r, double R) {
    FormValues form = GetForm(centre, axis, R);
    form[Slot::MinorRadius] = r;
    return form;
  };
  std::array x{major, minor, p.x, p.y, p.z, d.x, d.y, d.z};
  if (!Fit(ObjTorus, points, x, iterationLimit)) return std::nullopt;
  Refined best = Refine(ObjTorus, points, getForm({x[2], x[3], x[4]}, {x[5], x[6], x[7]}, x[1], x[0]));
  // Noise draws the engine towards a ring without radius, where its residuals fade. A good start then leads
  // to a better torus by itself.
  if (const Refined near = Refine(ObjTorus, points, getForm(p, d.Normalized(), minor, major));
      near.value < best.value || std::isnan(best.value))
    best = near;
  const FormValues& form = best.form;
  return TorusValues{form.GetPoint(), form.GetAxis().Normalized(), std::abs(form[Slot::MinorRadius]),
                     std::abs(form[Slot::Radius])};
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
  const VRKMathPoint centre1 = cone.apex + wide * cone.axis, centre2 = cone.apex + narrow * cone.axis;
  if (points.empty() || !HasConeHeight(centre1, centre2, cone.axis)) return std::nullopt;
  const double slope = std::abs(std::tan(cone.halfAngle));
  return TruncatedCone{centre1, centre2, cone.axis, std::abs(wide) * slope, std::abs(narrow) * slope};
}
