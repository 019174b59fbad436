#pragma once

#include "segmentation_seeds/band_growing.h"

// Bands whose edges along each circle have one length, as on regularly meshed surfaces.
class VRKPolyBandUniformStrategy : public VRKPolyBandGrowingStrategy {
 public:
  using VRKPolyBandGrowingStrategy::VRKPolyBandGrowingStrategy;
  void Grow(const VRKPolyPlanePatch& seed);

 private:
  struct SideLengths {
    double second, first;  // 0 = not yet known
  };
  void GrowAcrossSeeds(const VRKPolyPlanePatch& seed, Rung rung, SideLengths& lengths, GrowingBand& band);
  bool HasLength(int from, int to, double& length) const;
};
