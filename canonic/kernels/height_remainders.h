#pragma once

#include <span>
#include <vector>

#include "math/vector.h"

// What a height function of a degree from 2 to 4 leaves of points, the first of which is its origin. All 0
// where they lie on one; each with the noise's deviation else.
struct HeightRemainders {
  double bend = 0;  // how much the terms of the second degree matter; with noise alone, that of three values
  std::vector<double> values;  // none for points that do not determine such a function
};
HeightRemainders GetHeightRemainders(std::span<const VRKMathPoint> points, const VRKMathVector& normal,
                                     int degree);

// The standard deviation of the vertices of a face from its smooth surface: what no height function of the
// fourth degree follows. Errors count that are shorter than about a third of the face, whether neighbours err
// alike or not; what is longer may be its shape. 0 for too few points.
double GetRoughness(std::span<const VRKMathPoint> points, const VRKMathVector& normal);
// How much the face bends as a whole: the standard deviation from its plane of the height function of the
// second degree that follows the vertices. Noise adds little, the less the more vertices there are.
double GetBend(std::span<const VRKMathPoint> points, const VRKMathVector& normal);
