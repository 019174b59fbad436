/*
 * Turns a recognised form into a new patch of the matching kind within the segment manager. The
 * manager adds the patch first, then the form writes its parameters straight into it; no triangles
 * are added. A fillet needs one more step, which cuts its spine into sections.
 */
#include "segments/patch_from_form.h"

namespace {

// The fillet must have its radius already, as every section copies it from there.
void SetSpine(const VRKPolyGeometricForm& form, VRKPolyFilletPatch& fillet) {
  VRKRawColldouble centres, axes;
  bool isClosed = false;
  form.GetFilletSpineParameters(centres, axes, isClosed);
  // Both lists are flat, with three coordinates to a section, and count from 1: for i = 1 entries
  // 4 to 6 are read. The shorter list sets the number and an incomplete triple is dropped, so 9
  // and 7 values give 2 sections.
  std::vector<SectionOnVertex> sections(static_cast<std::size_t>(std::min(centres.Size(), axes.Size()) / 3));
  for (int i = 0; i < static_cast<int>(sections.size()); ++i) {
    sections[i]._Radius = fillet._Radius;
    sections[i]._Center = {centres[3 * i + 1], centres[3 * i + 2], centres[3 * i + 3]};
    sections[i]._Axis = {axes[3 * i + 1], axes[3 * i + 2], axes[3 * i + 3]};
  }
  fillet.SetSections(isClosed, std::move(sections));
}

}  // namespace

VRKPolyGeometric2DPatch& AddPatchOfForm(VRKPolySegmentManager& segments, const VRKPolyGeometricForm& form) {
  switch (form.GetType()) {
    case VRKPolyGeometricForm::Plane: {
      VRKPolyPlanarPatch& planar = segments.AddPlanarPatch();
      form.GetPlaneParameters(planar._Point, planar._Normal);
      planar._SeedId = form.GetSeed();
      return planar;
    }
    case VRKPolyGeometricForm::Cylinder: {
      VRKPolyCylinderPatch& cylinder = segments.AddCylinderPatch();
      form.GetCylinderParameters(cylinder._Centre, cylinder._Axis, cylinder._Radius);
      return cylinder;
    }
    case VRKPolyGeometricForm::Cone: {
      VRKPolyConePatch& cone = segments.AddConePatch();
      form.GetConeParameters(cone._FirstPoint, cone._SecondPoint, cone._Axis, cone._FirstRadius,
                             cone._SecondRadius);
      return cone;
    }
    case VRKPolyGeometricForm::Sphere: {
      VRKPolyTorusPatch& torus = segments.AddTorusPatch();
      form.GetSphereParameters(torus._Centre, torus._MinorRadius);
      return torus;
    }
    case VRKPolyGeometricForm::Torus: {
      VRKPolyTorusPatch& torus = segments.AddTorusPatch();
      form.GetTorusParameters(torus._Centre, torus._Axis, torus._MinorRadius, torus._MajorRadius);
      return torus;
    }
    case VRKPolyGeometricForm::Fillet: {
      VRKPolyFilletPatch& fillet = segments.AddFilletPatch();
      form.GetFilletParameters(fillet._Radius);
      SetSpine(form, fillet);
      return fillet;
    }
    // Nothing of the form is carried over here, not even its seed.
    default:
      return segments.AddFreeSurfPatch();
  }
}
