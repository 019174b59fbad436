#pragma once

#include "kernels/normal_errors.h"
#include "part_surface/exactness.h"

// How far the corners of a part may be off its faces: by the rounding of their coordinates, or by noise,
// whose standard deviation is given.
struct CornerErrors {
  CornerErrors(const VRKIPolyMesh& mesh, double noise)
      : deviation(std::max({GetCoordinateError(mesh, kDigitsOfRounds) / kTolerancePerDeviation,
                            GetErrorOfSinglePrecision(mesh) / kTolerancePerDeviation, noise})),
        ofPlanes(std::max(GetRoundingOfCorners(mesh), kTolerancePerDeviation * noise)) {}

  double deviation;  // standard; 0 where coordinates have all their digits
  double ofPlanes;   // a tolerance for corners in one plane, whose last digits show, too
};
