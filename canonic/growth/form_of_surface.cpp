/*
 * Finds a form of the run's type without a form to start from. Each candidate is offered to one
 * BestFit over the same vertices, which picks the result; other types get none. Values fixed in
 * the run are not applied here.
 */
#include "growth/form_of_surface.h"

#include "growth/form_checks.h"
#include "growth/surface_torus.h"
#include "kernels/algebraic_sphere.h"
#include "kernels/form_measure.h"

using Form = VRKPolyGeometricForm;

std::optional<CanonicForm> FitFormOfSurface(ExpansionRun& run, const VRKRawCollint& triangles,
                                            int iterationLimit) {
  const std::vector<VRKMathPoint> points = GetVertexPositions(run, triangles);
  const std::vector<SurfacePoint> surface = GetSurface(run, triangles);
  BestFit best(points, 0);
  if (run._Type == Form::Sphere) best.Offer(FitAlgebraicSphere(points));
  if (run._Type == Form::Torus) best.Offer(FitTorusOfSurface(points, surface, iterationLimit));
  if (run._Type == Form::Cylinder || run._Type == Form::Cone) {
    const FitPoints fitPoints(points);
    // Each axis gives one start. The cylinder's radius is the first vertex's distance from it, the
    // cone's half angle 0.5 radians.
    for (const auto& [point, axis] : FindRevolutionAxes(surface))
      if (run._Type == Form::Cylinder)
        best.Offer(FitCylinder(fitPoints, {point, axis, Cross(points.front() - point, axis).Norm()},
                               iterationLimit));
      else if (const auto cone = FitCone(fitPoints, {point, axis, 0.5}, iterationLimit))
        best.Offer(Truncate(*cone, points));
  }
  return best.IsFound() ? std::optional(best.GetForm()) : std::nullopt;
}

// Ten triangles and a count of 4 give a step of 2.5 and the places 1, 3, 6 and 8. A step of at
// least 1 repeats none.
VRKRawCollint GetSample(const VRKRawCollint& triangles, int count) {
  VRKRawCollint sample;
  const double step = std::max(1.0, static_cast<double>(triangles.Size()) / count);
  for (double place = 1; place <= triangles.Size(); place += step)
    sample.Append(triangles[static_cast<int>(place)]);
  return sample;
}
