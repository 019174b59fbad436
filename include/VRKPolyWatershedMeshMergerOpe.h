#pragma once

#include <memory>
#include <vector>

#include "../host/mesh/mesh.h"

// Joins pieces of one terrain, which may overlap, into one mesh that covers each place once. The edges of all
// pieces stay; where two cross, a new vertex arises with the height of one of them. Of vertices at one place,
// or hardly farther apart than a ten-thousandth of the shortest side, the first one's place and height count,
// but vertical walls keep both their foot and their top.
//
//   VRKPolyPtr<VRKIPolyMesh> merged;
//   if (VRKPolyWatershedMeshMergerOpe::CreateInstance({&one, &other})->Run(merged) < 0) …
class VRK_EXPORT VRKPolyWatershedMeshMergerOpe {
 public:
  // Keeps the meshes by address; null ones are skipped.
  static std::unique_ptr<VRKPolyWatershedMeshMergerOpe> CreateInstance(
      std::vector<const VRKIPolyMesh*> meshes);
  virtual ~VRKPolyWatershedMeshMergerOpe() = default;

  virtual HRESULT Run(VRKPolyPtr<VRKIPolyMesh>& merged) = 0;  // a failure leaves the result alone
};
