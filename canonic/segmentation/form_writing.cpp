#include "segmentation/form_writing.h"

namespace {

void SetTorusOrSphere(VRKPolyGeometricForm& form, const VRKPolyTorusPatch& torus, double smallestRing) {
  if (torus._MajorRadius > torus._MinorRadius)
    form.SetTorus(torus._Centre, torus._Axis, torus._MinorRadius, torus._MajorRadius);
  else if (torus._MajorRadius < smallestRing)
    form.SetSphere(torus._Centre, torus._MinorRadius);
}

void SetFillet(VRKPolyGeometricForm& form, const VRKPolyFilletPatch& fillet) {
  VRKRawColldouble centres, axes;
  for (const SectionOnVertex& section : fillet._Sections) {
    for (const double value : {section._Center.x, section._Center.y, section._Center.z})
      centres.Append(value);
    for (const double value : {section._Axis.x, section._Axis.y, section._Axis.z}) axes.Append(value);
  }
  form.SetFillet(fillet._Radius);
  form.SetFilletSpine(centres, axes, fillet._Closed);
}

void SetBand(VRKPolyGeometricForm& form, const VRKPolyBandPatch& band) {
  const VRKPolyCircleChain *first = band.GetFirstCircle(), *second = band.GetSecondCircle();
  if (first && second)
    form.SetBand(second->_Centre, first->_Centre, second->_Axis, first->_Axis, second->_Radius,
                 first->_Radius);
  form.SetSeed(band._SeedId);
}

}  // namespace

VRKPolyGeometricForm GetFormOfPatch(const VRKPolyGeometric2DPatch& patch, double exact) {
  VRKPolyGeometricForm form;
  switch (patch.GetPatchType()) {
    case VRKPolyGeometric2DPatch::Plane: {
      const VRKMathPlane& plane = static_cast<const VRKPolyPlanePatch&>(patch)._Plane;
      form.SetPlane(plane.GetOrigin(), plane.GetNormal());
      break;
    }
    case VRKPolyGeometric2DPatch::Planar: {
      const auto& planar = static_cast<const VRKPolyPlanarPatch&>(patch);
      form.SetPlane(planar._Point, planar._Normal);
      form.SetSeed(planar._SeedId);
      break;
    }
    case VRKPolyGeometric2DPatch::Cylinder: {
      const auto& cylinder = static_cast<const VRKPolyCylinderPatch&>(patch);
      form.SetCylinder(cylinder._Centre, cylinder._Axis, cylinder._Radius);
      break;
    }
    case VRKPolyGeometric2DPatch::Cone: {
      const auto& cone = static_cast<const VRKPolyConePatch&>(patch);
      form.SetCone(cone._FirstPoint, cone._SecondPoint, cone._Axis, cone._FirstRadius, cone._SecondRadius);
      break;
    }
    case VRKPolyGeometric2DPatch::Sphere: {
      const auto& sphere = static_cast<const VRKPolySpherePatch&>(patch);
      form.SetSphere(sphere._Centre, sphere._Radius);
      break;
    }
    case VRKPolyGeometric2DPatch::Torus:
      SetTorusOrSphere(form, static_cast<const VRKPolyTorusPatch&>(patch), exact);
      break;
    case VRKPolyGeometric2DPatch::Fillet:
      SetFillet(form, static_cast<const VRKPolyFilletPatch&>(patch));
      break;
    case VRKPolyGeometric2DPatch::FreeSurf:
      form.SetFreeSurf();
      break;
    case VRKPolyGeometric2DPatch::RawBand:
      SetBand(form, static_cast<const VRKPolyBandPatch&>(patch));
      break;
  }
  return form;
}

VRKPolyGeometricForm GetRefinedFormOfPatch(const VRKPolyGeometric2DPatch& patch) {
  VRKPolyGeometricForm form;
  if (patch.IsTorus()) {
    const auto& torus = static_cast<const VRKPolyTorusPatch&>(patch);
    form.SetFreeSurf();
    SetTorusOrSphere(form, torus, torus._MinorRadius / 100);
    return form;
  }
  if (patch.IsCone()) {
    const auto& cone = static_cast<const VRKPolyConePatch&>(patch);
    if (std::abs(cone._FirstRadius - cone._SecondRadius) < 0.01) {
      form.SetCylinder(Lerp(cone._FirstPoint, cone._SecondPoint, 0.5), cone._Axis,
                       (cone._FirstRadius + cone._SecondRadius) / 2);
      return form;
    }
  }
  return GetFormOfPatch(patch, 0);
}
