#pragma once

#include "math/vector.h"

// A circle fitted to a border or section of a surface; starts the fit of a form.
struct InitialCircle {
  double radius = 0;
  VRKMathPoint centre;
  VRKMathVector axis;
  double deviation = 0;  // largest distance of the border from the circle
};
