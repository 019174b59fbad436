#pragma once

#include <memory>
#include <vector>

#include "../host/mesh/mesh.h"

// Joins pieces of one terrain, which may overlap, into one mesh that covers each place once. The edges of all
// pieces stay; where two cross, a new vertex arises with the height of one of them. Vertices at one place, or
// as near each other as files with few digits bring them, become one with the height of the first, and edges
// that run past such a vertex go through it: pieces may have points of their own on common borders. As near
// is a thousandth of the shortest side, or one and a half of the last digit that a piece was written with.
// That counts where pieces do not fit yet: what has the same points stays as it is, however small its details
// are.
//
// Houses, quays and plots may be pieces, too, and so may their vertical walls. A wall then goes from the
// surface on its one side to that on the other: foundations, skirts and parapets end there, but on the outer
// border they stay. Floors are left out, also where their roof is in another piece. Surfaces of different
// heights that end at exactly the same border, as a pavement and its road, would be one there: give them such
// a wall, or leave a hair between them, more than 1e-5 of the shortest side. Walls that lean by a digit or
// two stay as they are, unless they lean outwards or stand on ground of another height: then they become
// upright.
//
// Fails where a stray corner lies so far out that its digits hold no side of the others.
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
