#pragma once

#include <optional>

#include "kernels/canonic_form.h"
#include "kernels/lbfgs_minimizer.h"

// The free least-squares fits of a cylinder, cone, sphere and torus: every one in the library goes through
// these. Start values in; radii come out positive, axes as unit vectors. None when the start has no axis, the
// engine fails or the result is not finite. A cone needs only its axis to be roughly right, neither apex nor
// angle.
//
//   if (auto cylinder = FitCylinder(FitPoints(points), {point, axis, radius})) use(cylinder->radius);
//
// Several fits of one point set share its FitPoints.

struct ConeValues {
  VRKMathPoint apex;
  VRKMathVector axis;
  double halfAngle = 0;  // radians
};

inline constexpr int kIterationLimit = 100000;

std::optional<CylinderValues> FitCylinder(const FitPoints& points, const CylinderValues& start,
                                          int iterationLimit = kIterationLimit);
// Along its axis a cylinder is the same everywhere, and noise may carry the point of a fit far away: it then
// comes back beside the points.
CylinderValues WithPointNear(const FitPoints& points, CylinderValues cylinder);
std::optional<ConeValues> FitCone(const FitPoints& points, const ConeValues& start,
                                  int iterationLimit = kIterationLimit);
std::optional<SphereValues> FitSphere(const FitPoints& points, const SphereValues& start,
                                      int iterationLimit = kIterationLimit);
std::optional<TorusValues> FitTorus(const FitPoints& points, const TorusValues& start,
                                    int iterationLimit = kIterationLimit);

// The points only tell where the cone ends, at its apex at the latest. None when the points have no extent
// along the axis: every distance to a cone without height is 0.
std::optional<TruncatedCone> Truncate(const ConeValues& cone, std::span<const VRKMathPoint> points);
