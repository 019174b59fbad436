#pragma once

#include <memory>
#include <span>

#include "../host/mesh/mesh.h"
#include "../host/patches/geometric_form.h"
#include "SectionOnVertex.h"

// Grows the fillet that a triangle belongs to: all triangles round it whose plane sections are circles of
// about one radius, up to sharp edges and to where the surface goes on across the fillet. Where noise hides
// the radius from sections over a few triangles, as on scans, they are fitted to many vertices of the fillet
// and the faces beside it. Lengths are millimetres.
//
//   VRKPolyP2D_FilletSegmentation_V7K growth(&mesh, triangles, seed);
//   VRKPolyGeometricForm form;
//   if (growth.Run() == 0 && growth.GetInfoFillet(form) == 0 && form.GetFilletParameters(radius))
//     growth.GetSegmentedTriangle(fillet);
//
// Triangles, the seed too, are numbered by their place in the list given, from 1; entries that are no
// triangle of the mesh do not count. In a list of 8 to 24 triangles each stands for four: place i has the
// numbers 4i − 3 to 4i. The mesh is read by the constructor only.
class VRK_EXPORT VRKPolyP2D_FilletSegmentation_V7K {
 public:
  VRKPolyP2D_FilletSegmentation_V7K(const VRKIPolyMesh* iMesh, std::span<const int> iTriangles, int iSeed);
  ~VRKPolyP2D_FilletSegmentation_V7K();
  VRKPolyP2D_FilletSegmentation_V7K(const VRKPolyP2D_FilletSegmentation_V7K&) = delete;
  VRKPolyP2D_FilletSegmentation_V7K& operator=(const VRKPolyP2D_FilletSegmentation_V7K&) = delete;

  void SetReturnPointSection();  // keep the points of every section; those fitted to many vertices have none

  // 0 also when there is no fillet, as where no section turns by 15 degrees: the form then has no type.
  HRESULT Run();
  // Reason of the last failure: 1000002 no mesh, 9001000 too few triangles or too small an area, 9001008 no
  // such seed.
  int GetError() const;

  HRESULT GetInfoFillet(VRKPolyGeometricForm& oForm) const;
  // Radii are those at the seed, on scans those of all sections; the error is a mean of the sections' errors.
  // E_FAIL without a fillet.
  HRESULT GetInfoFillet(double& oRadius, double& oFitError, double& oSmallest, double& oLargest) const;
  HRESULT GetAngleFillet(double& oAngle) const;  // largest of a section, radians; −1 without sections
  void GetSegmentedTriangle(VRKRawCollint& oTriangles) const;  // of the fillet, increasing
  // Sections in the order in which they were found. They belong to this object.
  HRESULT GetPtrStructureSection(std::span<const SectionOnVertex>& oSections);

 private:
  struct State;
  std::unique_ptr<State> _State;
};
