#pragma once

#include "VRKPolyFiltrationOperator.h"

// Follows the pools of a rising water: where two meet, the younger one ends. Builds the tree of these merges.
class VRK_EXPORT VRKPolyPairingOperator {
 public:
  using Tree_t = VRKPolyPersistenceSimplificationOperatorData::TotalPairingTree;

  // The simplices are borrowed until the last run. The first operator records pairs of minima and saddles,
  // the second every merge; each refuses a tree of the other kind.
  static std::unique_ptr<VRKPolyPairingOperator> CreateInstance(
      const VRKIPolyMesh& mesh, const VRKPolyFiltrationOperator::Simplices_t& simplices);
  static std::unique_ptr<VRKPolyPairingOperator> CreateTotalPairingInstance(
      const VRKIPolyMesh& mesh, const VRKPolyFiltrationOperator::Simplices_t& simplices);
  virtual ~VRKPolyPairingOperator() = default;
  virtual HRESULT Run(Tree_t& tree) = 0;  // adds what the tree does not hold yet
};
