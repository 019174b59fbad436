#pragma once

#include "kernels/exactness.h"

// How far the corners of a part may be off its faces: by the rounding of their coordinates, or by noise,
// whose standard deviation is given. Three times a deviation counts as the largest error.
struct CornerErrors {
  CornerErrors(const VRKIPolyMesh& mesh, double noise)
      : deviation(std::max(GetCoordinateError(mesh, kDigitsOfRounds) / 3, noise)),
        ofPlanes(std::max(GetRoundingOfCorners(mesh), 3 * noise)) {}

  double deviation;  // standard; 0 where coordinates have all their digits
  double ofPlanes;   // the largest of corners in one plane, whose last digits show, too
};
