#include "kernels/imposed_fits.h"

#include <algorithm>
#include <cmath>

namespace {

bool Minimise(const VRKPolyLBFGSMinimizer& engine, int kind, const FitPoints& points, std::span<double> x) {
  int status = 0;
  engine.Minimize(kind, points, x, {}, status);
  return status >= 0 && std::all_of(x.begin(), x.end(), [](double value) { return std::isfinite(value); });
}

}  // namespace

std::optional<CylinderValues> FitCylinder(const FitPoints& points, const ImposedCylinder& imposed,
                                          const CylinderValues& start) {
  if (imposed.axisPoint && !imposed.axis) {
    const auto free = FitCylinder(points, start);
    return FitCylinder(points, {.axis = free ? free->axis : start.axis, .axisPoint = imposed.axisPoint},
                       start);
  }
  VRKPolyLBFGSMinimizer engine;
  CylinderValues result = start;
  auto& [p, d, r] = result;
  if (!imposed.axis) {
    if (!imposed.radius) return FitCylinder(points, start);
    r = *imposed.radius;
    engine.SetImposedRadius(r);
    std::array x{p.x, p.y, p.z, d.x, d.y, d.z};
    if (!Minimise(engine, ObjCylinderImposedRadius, points, x)) return std::nullopt;
    p = {x[0], x[1], x[2]};
    d = VRKMathVector{x[3], x[4], x[5]}.Normalized();
    if (d == VRKMathVector{}) return std::nullopt;
    return result;
  }
  d = *imposed.axis;
  engine.SetImposedAxis(d);
  if (imposed.axisPoint) {
    p = *imposed.axisPoint;
    engine.SetImposedAxisPoint(p);
    if (!Minimise(engine, ObjCylinderImposedAxis, points, {&r, 1})) return std::nullopt;
  } else if (imposed.radius) {
    r = *imposed.radius;
    engine.SetImposedRadius(r);
    std::array x{p.x, p.y, p.z};
    if (!Minimise(engine, ObjCylinderImposedAxisRadius, points, x)) return std::nullopt;
    p = {x[0], x[1], x[2]};
  } else {
    std::array x{r, p.x, p.y, p.z};
    if (!Minimise(engine, ObjCylinderImposedAxis, points, x)) return std::nullopt;
    r = x[0];
    p = {x[1], x[2], x[3]};
  }
  r = std::abs(r);
  return result;
}

std::optional<SphereValues> FitSphereOfRadius(const FitPoints& points, double radius,
                                              const VRKMathPoint& startCentre) {
  VRKPolyLBFGSMinimizer engine;
  engine.SetImposedRadius(radius);
  std::array x{startCentre.x, startCentre.y, startCentre.z};
  if (!Minimise(engine, ObjSphereImposedRadius, points, x)) return std::nullopt;
  return SphereValues{{x[0], x[1], x[2]}, radius};
}

std::optional<ConeValues> FitConeAlong(const FitPoints& points, const VRKMathVector& axis,
                                       const VRKMathPoint& startApex, double startHalfAngle) {
  VRKPolyLBFGSMinimizer engine;
  engine.SetImposedAxis(axis);
  std::array x{startHalfAngle, startApex.x, startApex.y, startApex.z};
  if (!Minimise(engine, ObjConeImposedAxis, points, x)) return std::nullopt;
  return ConeValues{{x[1], x[2], x[3]}, axis, x[0]};
}

std::optional<TorusValues> FitTorus(const FitPoints& points, const ImposedTorus& imposed,
                                    const TorusValues& start) {
  TorusValues torus = start;
  VRKPolyLBFGSMinimizer engine;
  std::vector<double> x;  // major and minor radius, centre, axis: those that are free
  if (imposed.major)
    engine.SetImposedRadius(torus.major = *imposed.major);
  else
    x.push_back(torus.major);
  if (imposed.minor)
    engine.SetImposedMinorRadius(torus.minor = *imposed.minor);
  else
    x.push_back(torus.minor);
  x.insert(x.end(), {torus.centre.x, torus.centre.y, torus.centre.z});
  if (imposed.axis)
    engine.SetImposedAxis(torus.axis = *imposed.axis);
  else
    x.insert(x.end(), {torus.axis.x, torus.axis.y, torus.axis.z});

  constexpr std::array kWithAxis{ObjTorus_I, ObjTorus_I_r, ObjTorus_I_R, ObjTorus_I_R_r};
  constexpr std::array kWithoutAxis{ObjTorus, ObjTorus_r, ObjTorus_R, ObjTorus_R_r};
  const std::size_t radii = (imposed.major ? 2 : 0) + (imposed.minor ? 1 : 0);
  if (!Minimise(engine, imposed.axis ? kWithAxis[radii] : kWithoutAxis[radii], points, x))
    return std::nullopt;

  const double* value = x.data();
  const auto next = [&] { return *value++; };
  if (!imposed.major) torus.major = std::abs(next());
  if (!imposed.minor) torus.minor = std::abs(next());
  for (double* c : {&torus.centre.x, &torus.centre.y, &torus.centre.z}) *c = next();
  if (imposed.axis) return torus;
  for (double* c : {&torus.axis.x, &torus.axis.y, &torus.axis.z}) *c = next();
  torus.axis.Normalize();
  if (torus.axis == VRKMathVector{}) return std::nullopt;
  return torus;
}
