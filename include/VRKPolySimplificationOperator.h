#pragma once

#include "VRKPolyPairingOperator.h"

// Carves outlets for the shallow pits of a terrain: lowers vertices until every one that was kept apart from
// another pit by no more than a threshold drains to it. Only heights change.
//
//   VRKPolyFiltrationOperator::CreateInstance(mesh)->RunFiltration(simplices);
//   VRKPolyPairingOperator::Tree_t tree(VRKPolyPairingOperator::Tree_t::AllMerges);
//   VRKPolyPairingOperator::CreateTotalPairingInstance(mesh, simplices)->Run(tree);
//   VRKPolySimplificationOperator::CreateInstance(mesh, tolerance)->Simplification(2.0, tree);
class VRK_EXPORT VRKPolySimplificationOperator {
 public:
  static std::unique_ptr<VRKPolySimplificationOperator> CreateInstance(VRKIPolyMesh& mesh,
                                                                       const VRKTolerance& tolerance);
  virtual ~VRKPolySimplificationOperator() = default;
  // Takes the tree of a total pairing and uses it up.
  virtual HRESULT Simplification(double threshold, VRKPolyPairingOperator::Tree_t& tree) = 0;
};
