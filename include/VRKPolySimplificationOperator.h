#pragma once

#include "VRKPolyPairingOperator.h"

// Carves outlets for the shallow pits of a terrain: lowers vertices until a pit that is no deeper than a
// threshold drains into the next one. Only heights change. Every connected part keeps its lowest pit, and of
// the others those that are deeper.
//
// Every vertex comes to lie 100 resolutions or more above the one that it drains to: 0.1 by the default
// tolerance, for which gentle land is cut too deep. With VRKTolerance(1e-5) hardly any vertex is lowered by
// more than the threshold.
//
//   VRKPolyFiltrationOperator::CreateInstance(mesh)->RunFiltration(simplices);
//   VRKPolyPairingOperator::Tree_t tree(VRKPolyPairingOperator::Tree_t::AllMerges);
//   VRKPolyPairingOperator::CreateTotalPairingInstance(mesh, simplices)->Run(tree);
//   VRKPolySimplificationOperator::CreateInstance(mesh, VRKTolerance(1e-5))->Simplification(2.0, tree);
class VRK_EXPORT VRKPolySimplificationOperator {
 public:
  static std::unique_ptr<VRKPolySimplificationOperator> CreateInstance(VRKIPolyMesh& mesh,
                                                                       const VRKTolerance& tolerance);
  virtual ~VRKPolySimplificationOperator() = default;
  // Takes the tree of a total pairing and uses it up.
  virtual HRESULT Simplification(double threshold, VRKPolyPairingOperator::Tree_t& tree) = 0;
};
