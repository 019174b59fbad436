#pragma once

#include "math/vector.h"

// Angle between two lines, 0 to 90 degrees: directions that are opposite to each other agree. A zero vector
// agrees with nothing.
inline double FoldedAngle(const VRKMathVector& a, const VRKMathVector& b) {
  const double angle = a.AngleTo(b);
  return angle > 90 ? 180 - angle : angle;
}
