#include "segments/mesh_lengths.h"

#include "math/box.h"
#include "segments/mesh_noise.h"

MeshLengths::MeshLengths(const VRKIPolySurface& mesh, const VRKPolyCanonicTolerances& tolerances,
                         bool isExactSet) {
  constexpr double kSmall = 50, kLarge = 2000, kLeastNoise = 0.02;  // millimetres
  constexpr double kMostNoise = 0.035;  // of the diagonal; beyond, short waves look like it
  const double diagonal = mesh.GetBoundingBox().GetDiagonal();
  unit = std::min(1.0, std::pow(diagonal / kSmall, 1.5));  // small parts are made more finely
  largeUnit = std::max(1.0, diagonal / kLarge);
  noise = kNoisePerDeviation * MeasureNoise(mesh);
  if (noise < kLeastNoise * unit || noise > kMostNoise * diagonal) noise = 0;
  flat = Widen(std::min(tolerances._Sag, 0.05 * unit));
  exact = isExactSet ? tolerances._Exact : tolerances._Exact * unit;
}
