#pragma once

#include "segmentation_seeds/band_growing.h"

// Bands that start from a circle through one side of the seed and a further vertex at each end. All such
// circles are tried.
class VRKPolyBandCircleStrategy : public VRKPolyBandGrowingStrategy {
 protected:
  using VRKPolyBandGrowingStrategy::VRKPolyBandGrowingStrategy;

  // Where the growth stands.
  struct Growth {
    Rung rung;
    VRKPolyCircleChain first, second;
    // A triangle strip may begin before its first circle is known: what waits for it.
    VRKRawCollint waitingVertices, waitingSeeds;
  };

  // Circles through the side a–b, extended along straight edges, that hold its two ends alone.
  std::vector<VRKPolyCircleChain> BuildCandidateCircles(int a, int b) const;
  // The second row is the given side, on the circle; the first one what faces it.
  Growth Start(const VRKRawCollint& outline, int side, const VRKPolyCircleChain& circle) const;
  // Starts with the seed; the band grows from its side b–c on, then from a–d.
  template <class GrowAcross>
  void GrowBothWays(const VRKPolyPlanePatch& seed, int side, Growth& growth, GrowingBand& band,
                    GrowAcross&& growAcross);
  const VRKPolyPlanePatch* FindNext(const VRKPolyPlanePatch& seed, const Growth& growth) const;

  void CommitWaiting(Growth& growth, GrowingBand& band);
  // Fits the first circle through the waiting vertices as soon as there are enough; false when they do not
  // lie on one.
  bool TryWaiting(Growth& growth, GrowingBand& band);
  // An end in a single vertex is the tip of a cone.
  bool IsComplete(const Growth& growth) const;

 private:
  void SimplifyChain(VRKRawCollint& chain) const;
};

// The first circle lies round the axis of the second: cylinders and cones.
class VRKPolyBand1CircleStrategy : public VRKPolyBandCircleStrategy {
 public:
  using VRKPolyBandCircleStrategy::VRKPolyBandCircleStrategy;
  void Grow(const VRKPolyPlanePatch& seed);

 private:
  struct Step {
    const VRKPolyPlanePatch* seed = nullptr;  // that joined; null: the growth ends
    int apex = 0;  // of a triangle that fits both circles and stands on neither yet
  };
  void GrowAcrossSeeds(const VRKPolyPlanePatch& seed, Growth& growth, GrowingBand& band);
  Step TakeNext(const VRKPolyPlanePatch& seed, Growth& growth, GrowingBand& band);
  Step TakeNextWithApex(const Step& step, Growth& growth, GrowingBand& band);
  Step StepQuad(const VRKPolyPlanePatch& next, Growth& growth, GrowingBand& band);
  Step StepRoundTip(const VRKPolyPlanePatch& next, const Rung& opposite, Growth& growth, GrowingBand& band);
  Step StepTriangle(const VRKPolyPlanePatch& next, Growth& growth, GrowingBand& band);
};

// Each circle is fitted for itself: fillets and tori.
class VRKPolyBand2CirclesStrategy : public VRKPolyBandCircleStrategy {
 public:
  using VRKPolyBandCircleStrategy::VRKPolyBandCircleStrategy;
  void Grow(const VRKPolyPlanePatch& seed);

 private:
  void GrowAcrossSeeds(const VRKPolyPlanePatch& seed, Growth& growth, GrowingBand& band);
  bool StepQuad(const VRKPolyPlanePatch& next, Growth& growth, GrowingBand& band);
  bool StepTriangle(const VRKPolyPlanePatch& next, Growth& growth, GrowingBand& band);
};
