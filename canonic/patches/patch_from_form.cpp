/*
 * Adds to the segments a patch of the kind that a form has, and lets the form write its parameters
 * straight into the fields of the patch. The reference given back is to the patch just added, seen
 * through the base type.
 */
#include "patches/patch_from_form.h"

VRKPolyGeometric2DPatch& AddPatchOfForm(VRKPolySegmentManager& segments, const VRKPolyGeometricForm& form) {
  switch (form.GetType()) {
    case VRKPolyGeometricForm::Plane: {
      VRKPolyPlanarPatch& planar = segments.AddPlanarPatch();
      form.GetPlaneParameters(planar._Point, planar._Normal);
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
      // A sphere is kept as a torus patch. Only the centre and the minor radius are set here; the
      // axis and the major radius stay as AddTorusPatch left them.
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
      return fillet;
    }
    default:
      // Nothing of the form passes on to a free patch.
      return segments.AddFreeSurfPatch();
  }
}
