#pragma once

#include "segmentation_seeds/band_growing.h"

// Both rows of a band of triangles, fitted round one axis: the direction to which the normals stand most
// across.
class VRKPolyRevolBandState {
 public:
  explicit VRKPolyRevolBandState(const VRKPolyCanonicOperData& data)
      : first(&data), second(&data), m_Data(data) {}

  // Adds the normal of a seed plane to the mean at each of its corners.
  void AddNormal(const VRKPolyPlanePatch& seed);
  bool FitRevolution(const VRKPolyCanonicTolerances& tolerances);
  // A vertex whose circle is not decided: it must lie on the nearer one, or a new fit must take it.
  bool TryPendingVertex(int vertex, const VRKPolyCanonicTolerances& tolerances);
  void MovePending(int vertex, VRKPolyCircleChain& circle);
  void SetOrientation(int orientation);  // also forgets the undecided vertices

  VRKPolyCircleChain first, second;

 private:
  const VRKPolyCircleChain& GetNearer(const VRKMathPoint& p) const;

  struct Corner {
    int vertex;
    VRKMathVector normalSum;
  };
  const VRKPolyCanonicOperData& m_Data;
  std::vector<Corner> m_Corners;  // of the band's seeds
  VRKRawCollint m_Pending;
};

// Bands of triangles, as on a surface of revolution meshed by rows. The first triangle stands with one corner
// on the first circle and with the side opposite on the second; every way in which both rows can go on past
// it is tried.
class VRKPolyBandRevolStrategy : public VRKPolyBandGrowingStrategy {
 public:
  using VRKPolyBandGrowingStrategy::VRKPolyBandGrowingStrategy;
  void Grow(const VRKPolyPlanePatch& seed);

 private:
  // A way from the first triangle to one side, until both rows have gone on by a vertex or more.
  struct Walk {
    VRKRawCollint first, second;  // vertices added to each row
    std::vector<const VRKPolyPlanePatch*> seeds;
  };
  struct Step {
    const VRKPolyPlanePatch* seed = nullptr;
    Rung end{0, 0};  // of a triangle only `second` is set: its apex, on either row
  };

  std::vector<Walk> FindWalks(const VRKPolyPlanePatch& seed, const Rung& start) const;
  bool GoesOn(int before, int vertex, int after) const;
  bool AreCompatible(const Walk& left, const Walk& right) const;
  void TryBand(const VRKPolyPlanePatch& seed, int corner, const Walk& left, const Walk& right);
  void Extend(const VRKPolyPlanePatch& end, VRKPolyRevolBandState& state, GrowingBand& band);
  Step ExtendStep(const VRKPolyPlanePatch& seed, const Rung& rung, VRKPolyRevolBandState& state) const;
};
