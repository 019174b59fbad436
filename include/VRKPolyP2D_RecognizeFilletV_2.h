#pragma once

#include <memory>
#include <span>

#include "../host/mesh/mesh.h"
#include "../host/patches/geometric_form.h"
#include "SectionOnVertex.h"

// Tells whether triangles of a mesh form a fillet, a tube of constant radius along any curve, by fitting
// circles to plane sections at some 500 of its vertices. Cones pass mostly as fillets: try the cone first. A
// flat set comes out as a plane. The answer does not depend on the size of the set.
//
//   VRKPolyP2D_RecognizeFilletV_2 recogniser(&mesh, triangles);
//   VRKPolyGeometricForm form;
//   if (recogniser.Run() == 0 && recogniser.GetInfoFillet(form) == 0 && form.GetFilletParameters(radius)) …
//
// The mesh is read by the constructor only. A further run, with another expected radius say, forgets the
// results of the one before.
class VRK_EXPORT VRKPolyP2D_RecognizeFilletV_2 {
 public:
  VRKPolyP2D_RecognizeFilletV_2(const VRKIPolyMesh* iMesh, std::span<const int> iTriangles);
  ~VRKPolyP2D_RecognizeFilletV_2();
  VRKPolyP2D_RecognizeFilletV_2(const VRKPolyP2D_RecognizeFilletV_2&) = delete;
  VRKPolyP2D_RecognizeFilletV_2& operator=(const VRKPolyP2D_RecognizeFilletV_2&) = delete;

  // Only a fillet whose radius lies within so many percent of this one is accepted.
  void SetRayon(double iRadius, double iTolerancePercent);
  void SetReturnPointSection();  // keep the points of every section

  // 0 also when the triangles are no fillet: the form then has no type.
  HRESULT Run();
  // Reason of the last failure: 1000002 no mesh, 9001000 too few triangles or too small an area, 9001006 no
  // section at all.
  int GetError() const;

  // The form is untyped before a run. The rejected triangles, numbered as in the list given, are too coarse
  // for the radius.
  HRESULT GetInfoFillet(VRKPolyGeometricForm& oForm, VRKRawCollint& oKOTriangles) const;
  HRESULT GetInfoFillet(VRKPolyGeometricForm& oForm) const;
  // Of the section radii. E_FAIL without a fillet; the values are those of the last sections then.
  HRESULT GetInfoFillet(double& oRadius, double& oDeviation, double& oSmallest, double& oLargest) const;
  // Largest angle of a section, radians; 2π when the fillet closes round itself, −1 without sections.
  HRESULT GetAngleFillet(double& oAngle) const;
  // Sections in the order in which they were found. They belong to the recogniser.
  HRESULT GetPtrStructureSection(std::span<const SectionOnVertex>& oSections);

 private:
  struct State;
  std::unique_ptr<State> _State;
};
