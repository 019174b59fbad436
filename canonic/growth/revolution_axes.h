#pragma once

#include <span>
#include <vector>

#include "math/vector.h"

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
