#pragma once

#include <optional>
#include <span>
#include <vector>

#include "kernels/form_fits.h"

// Lines that all normals of a surface of revolution pass, its axis among them: the first one is the best. A
// small piece of a torus has two, round which it could be turned, the second one through the middle of its
// tube. (Pottmann and Randrup 1998.)
struct SurfacePoint {
  VRKMathPoint position;
  VRKMathVector normal;
  double weight = 1;
};
struct RevolutionAxis {
  VRKMathPoint point;
  VRKMathVector direction;
};
std::vector<RevolutionAxis> FindRevolutionAxes(std::span<const SurfacePoint> surface);

// The torus nearest to the points, from the axes of the surface that they lie on.
std::optional<TorusValues> FitTorusOfSurface(std::span<const VRKMathPoint> points,
                                             std::span<const SurfacePoint> surface);
