#pragma once

#include "VRKPolyRingOperator.h"
#include "VRKPolyWatershedFlowGraph.h"

// Adds up the water that runs over a terrain: how much ground drains through each triangle, onto each valley
// edge, and along the valleys. On level ground water stops, and triangles that lie over others are
// refused: tilt the terrain first, which mends both.
//
//   VRKPolyFlatAreaTilter::CreateInstance(terrain, tolerance)->Run();
//   std::shared_ptr<VRKPolyWatershedFlowGraph> flows;
//   if (VRKPolyWatershedFlowGraphOpe::CreateInstance(terrain, tolerance)->Run(flows) < 0) …
class VRK_EXPORT VRKPolyWatershedFlowGraphOpe {
 public:
  // Keeps the terrain by address.
  static std::unique_ptr<VRKPolyWatershedFlowGraphOpe> CreateInstance(const VRKIPolyMesh& terrain,
                                                                      const VRKTolerance& tolerance);
  virtual ~VRKPolyWatershedFlowGraphOpe() = default;

  // Operators that serve instead of own ones; null is ignored. The first two are lent, the others are taken
  // over. A ring operator has no effect.
  virtual void SetSlopeOpe(VRKPolySteepestSlopeOperator* slopes) = 0;
  virtual void SetRidgeValleyOpe(VRKPolyRidgeValleyOperator* edges) = 0;
  virtual void SetRingOpe(std::unique_ptr<VRKPolyRingOperator> rings) = 0;
  virtual void SetFlowOpe(std::unique_ptr<VRKPolyDropPathOnTerrainOperator> drop) = 0;

  // Where a valley divides, all water takes the steepest edge (0, from the start), or each edge a share by
  // its slope (1): the steepest one everything, the others less, so that more runs out than in. With any
  // other mode the flows of valley edges are not added up.
  virtual void SetFlowMode(int mode) = 0;

  // Each run makes a new graph of the heights as they are then, but for what operators that serve instead
  // have computed before; after a failure, or when a lent operator was interrupted, there is none.
  virtual HRESULT Run(std::shared_ptr<VRKPolyWatershedFlowGraph>& graph) = 0;
};
