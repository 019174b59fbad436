#pragma once

#include <cmath>

#include "math/tolerance.h"
#include "math/vector.h"

// Angles seen from above, counter-clockwise from a first direction: 0 … 2π.
class AngleFrom {
 public:
  explicit AngleFrom(const VRKMathVector& first) : m_First(std::atan2(first.y, first.x)) {}
  double operator()(const VRKMathVector& direction) const {
    const double angle = std::atan2(direction.y, direction.x) - m_First;
    return angle < 0 ? angle + 2 * VRKPI : angle;
  }

 private:
  double m_First;
};
