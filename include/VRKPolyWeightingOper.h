#pragma once

#include <memory>
#include <span>

#include "../host/mesh/mesh.h"

// Tells how strongly each vertex of a mesh follows the bones inside it, for animating the mesh by its
// skeleton.
//
//   auto weighting = VRKCreatePolyWeightingOper(mesh.get(), 2);
//   weighting->SetBones(0, shoulder, elbow, trianglesOfUpperArm);
//   weighting->SetBones(1, elbow, wrist, trianglesOfForearm);
//   weighting->ComputeWeights();
//   weighting->GetWeights(v - 1, bones, weights);    // of vertex v
//
// Bones are numbered from 0, triangles from 1. One thread at a time.
class VRK_EXPORT VRKPolyWeightingOper {
 public:
  virtual ~VRKPolyWeightingOper() = default;

  // A bone is a segment with the triangles that it carries; they fix how far it reaches, and follow it also
  // where a thicker bone is near, unless other bones list them, too. Without triangles the nearest part of
  // the mesh fixes the reach: half of an arm may then follow another bone, where its own lies close to the
  // skin. A bone that is set again keeps the triangles that it had: for another skeleton make another
  // operator.
  virtual HRESULT SetBones(int iBone, const VRKMathPoint& iStart, const VRKMathPoint& iEnd,
                           std::span<const int> iTriangles) = 0;
  virtual int GetNbBones() const = 0;
  virtual HRESULT ComputeWeights() = 0;

  // Bones by increasing number and their weights, which add up to 1; none for a piece of the mesh that no
  // bone carries or reaches. Valid until the next ComputeWeights. The index counts from 0: vertex number - 1.
  virtual HRESULT GetWeights(int iIndex, std::span<const short>& oBones,
                             std::span<const float>& oWeights) const = 0;

 protected:
  VRKPolyWeightingOper() = default;
  VRKPolyWeightingOper(const VRKPolyWeightingOper&) = default;
  VRKPolyWeightingOper& operator=(const VRKPolyWeightingOper&) = default;
};

// Null when the number of bones is not 0 … 32,767. The mesh outlives the operator and keeps the numbers of
// its vertices and triangles.
VRK_EXPORT std::unique_ptr<VRKPolyWeightingOper> VRKCreatePolyWeightingOper(VRKIPolyMesh* iMesh,
                                                                            int iNbBones);
