/*
 * Keeps the settings of a patch detection and selects from them what an expansion needs for one
 * type of form. The setters only record values in the state; GetExpansionSettings reads them
 * later, taking a constraint only when its flag is set and its form is the one asked for. The
 * forms share one axis, two radii and one point, so the setters for plane, cylinder and sphere
 * begin by withdrawing the plane and cylinder constraints. Copies get a state of their own.
 */
#include "patch_growing/detect_patch.h"

#include "kernels/imposed_fits.h"
#include "mesh_tools/facet_sets.h"

VRKPolyDetectPatch::VRKPolyDetectPatch(const VRKTolerance& iTolerance)
    : _State(std::make_unique<State>(PatchSettings(iTolerance))) {}
VRKPolyDetectPatch::VRKPolyDetectPatch(std::span<const VRKMathPoint> iPoints, const VRKTolerance& iTolerance)
    : VRKPolyDetectPatch(iTolerance) {
  // Only a view is stored: the coordinates remain the caller's and must stay in place as long as
  // this object uses them.
  _State->points = iPoints;
}
VRKPolyDetectPatch::VRKPolyDetectPatch(const VRKPolyDetectPatch& iOther)
    : _State(std::make_unique<State>(*iOther._State)) {}
VRKPolyDetectPatch& VRKPolyDetectPatch::operator=(const VRKPolyDetectPatch& iOther) {
  // The new state is complete before the old one is released, so a copy that throws leaves this
  // object as it was.
  if (this != &iOther) _State = std::make_unique<State>(*iOther._State);
  return *this;
}
VRKPolyDetectPatch::~VRKPolyDetectPatch() = default;

int VRKPolyDetectPatch::SetToleranceExact(float iValue) {
  return _State->settings._Tolerances.SetToleranceExact(iValue);
}
int VRKPolyDetectPatch::SetToleranceSag(float iValue) {
  return _State->settings._Tolerances.SetToleranceSag(iValue);
}
int VRKPolyDetectPatch::SetToleranceAlign(float iValue) {
  return _State->settings._Tolerances.SetToleranceAlign(iValue);
}
int VRKPolyDetectPatch::SetToleranceAlignExact(float iValue) {
  return _State->settings._Tolerances.SetToleranceAlignExact(iValue);
}
int VRKPolyDetectPatch::SetToleranceSNT(float iValue) {
  return _State->settings._Tolerances.SetToleranceSNT(iValue);
}
void VRKPolyDetectPatch::SetToleranceDigit(double iTolerance, int iMaxNbTriangles) {
  PatchSettings& settings = _State->settings;
  settings._DigitMaxNbTriangles = iMaxNbTriangles;
  // The comparison is with the stored value, which stays when the difference is within the
  // resolution: if that is 0.001, going from 0.1 to 0.1005 changes nothing. The flag makes a later
  // pick pass its tolerance to a detector that already exists.
  settings._ToleranceDigitChanged =
      std::abs(settings._ToleranceDigit - iTolerance) > settings._Tolerance.GetResolution();
  if (settings._ToleranceDigitChanged) settings._ToleranceDigit = iTolerance;
}
void VRKPolyDetectPatch::SetNewVersion(bool iOn) {
  _State->settings._NewVersion = iOn;
}
void VRKPolyDetectPatch::TrianglesNotToVisit(const VRKMapOfIntToInt* iTriangles) {
  // The map is not copied, so it has to live as long as these settings are in use.
  _State->settings._TrianglesNotToVisit = iTriangles;
}
void VRKPolyDetectPatch::ActivateTheLastLevel(int iLevel) {
  _State->settings._LastLevel = iLevel;
}

namespace {

// Each tells whether it has imposed something.
bool ImposeAxis(PatchSettings& settings, const VRKMathVector& axis) {
  // An axis that imposes nothing leaves the former one in place, so callers that want no leftovers
  // clear it first.
  const auto imposed = GetImposedDirection(axis, settings._Tolerance);
  settings._FixedAxis = imposed.value_or(settings._FixedAxis);
  return imposed.has_value();
}
bool ImposeRadius(const PatchSettings& settings, double radius, double& fixed) {
  const auto imposed = GetImposedRadius(radius, settings._Tolerance);
  fixed = imposed.value_or(fixed);
  return imposed.has_value();
}

bool ImposePoint(PatchSettings& settings, const VRKMathPoint& point) {
  // A point with a coordinate that is not a number changes neither the stored point nor its flag.
  if (!point.IsFinite()) return false;
  settings._FixedPoint = point;
  settings._PointConstraint = true;
  return true;
}

void ForgetPoint(PatchSettings& settings) {
  settings._FixedPoint = {};
  settings._PointConstraint = false;
}

// The axis is left alone here; the setters for plane and cylinder clear it themselves, the one for
// the sphere does not.
void ForgetPlaneAndCylinder(PatchSettings& settings) {
  settings._FixedRadius1 = 0;
  settings._PlaneConstraint = settings._CylinderConstraint = false;
}

// Cones and tori keep what the call leaves open, unless it leaves open everything.
void ImposeAll(PatchSettings& settings, bool& isConstrained, const VRKMathVector& axis, double radius1,
               double radius2) {
  // All three are evaluated before they are tested: a chain of || would stop at the first success
  // and leave the other values unset. A call that imposes only the second radius thus keeps the
  // axis and first radius from before.
  const bool hasAxis = ImposeAxis(settings, axis),
             hasRadius1 = ImposeRadius(settings, radius1, settings._FixedRadius1),
             hasRadius2 = ImposeRadius(settings, radius2, settings._FixedRadius2);
  if (hasAxis || hasRadius1 || hasRadius2) {
    isConstrained = true;
    return;
  }
  isConstrained = false;
  settings._FixedAxis = {};
  settings._FixedRadius1 = settings._FixedRadius2 = 0;
}

}  // namespace

void VRKPolyDetectPatch::FixedConstraintsForPlane(const VRKMathVector& iNormal) {
  PatchSettings& settings = _State->settings;
  ForgetPlaneAndCylinder(settings);
  // Without this, ImposeAxis would keep an earlier axis when the given normal imposes none,
  // although the flag then says there is no constraint.
  settings._FixedAxis = {};
  settings._PlaneConstraint = ImposeAxis(settings, iNormal);
}

void VRKPolyDetectPatch::FixedConstraintsForCylinder(const VRKMathVector& iAxis, double iRadius) {
  PatchSettings& settings = _State->settings;
  ForgetPlaneAndCylinder(settings);
  ForgetPoint(settings);
  settings._FixedAxis = {};
  settings._SphereConstraint = false;  // its values are gone
  const bool hasAxis = ImposeAxis(settings, iAxis),
             hasRadius = ImposeRadius(settings, iRadius, settings._FixedRadius1);
  // One of the two is enough; the other then stays at its cleared value.
  settings._CylinderConstraint = hasAxis || hasRadius;
}

void VRKPolyDetectPatch::FixedConstraintsForCylinder(const VRKMathVector& iAxis, const VRKMathPoint& iPoint) {
  // This also forgets the former point, so it has to come before ImposePoint. A finite point alone
  // is enough to set the constraint, even when the axis imposes nothing.
  FixedConstraintsForCylinder(iAxis, 0.0);
  if (ImposePoint(_State->settings, iPoint)) _State->settings._CylinderConstraint = true;
}

void VRKPolyDetectPatch::FixedConstraintsForCone(const VRKMathVector& iAxis, double iRadius1,
                                                 double iRadius2) {
  ImposeAll(_State->settings, _State->settings._ConeConstraint, iAxis, iRadius1, iRadius2);
}

void VRKPolyDetectPatch::FixedConstraintsForTorus(const VRKMathVector& iAxis, double iMinorRadius,
                                                  double iMajorRadius) {
  ImposeAll(_State->settings, _State->settings._TorusConstraint, iAxis, iMinorRadius, iMajorRadius);
}

void VRKPolyDetectPatch::FixedConstraintsForSphere(double iRadius) {
  PatchSettings& settings = _State->settings;
  ForgetPlaneAndCylinder(settings);
  ForgetPoint(settings);
  settings._SphereConstraint = ImposeRadius(settings, iRadius, settings._FixedRadius1);
}

void VRKPolyDetectPatch::FixedConstraintsForSphere(const VRKMathPoint& iCentre) {
  FixedConstraintsForSphere(0.0);
  // The call above withdraws the former point and must come first; the flag then depends on the
  // new point alone.
  _State->settings._SphereConstraint = ImposePoint(_State->settings, iCentre);
}

void MoveToMiddle(std::span<const VRKMathPoint> points, CanonicForm& form) {
  // Slides the point along the axis only, so the cylinder itself is unchanged; the axis must have
  // unit length. From (0, 0, 0) with axis z and a mean of (1, 2, 5) it goes to (0, 0, 5). Other
  // forms are left as they are.
  if (auto* cylinder = std::get_if<CylinderValues>(&form))
    cylinder->point += Dot(GetMeanPoint(points) - cylinder->point, cylinder->axis) * cylinder->axis;
}

ExpansionSettings PatchSettings::GetExpansionSettings(int type) const {
  using Form = VRKPolyGeometricForm;
  ExpansionSettings expansion;
  // Type and flag must both agree, because the values are shared: a radius imposed on a sphere
  // would otherwise be taken for that of a cylinder.
  const bool isCylinder = type == Form::Cylinder && _CylinderConstraint,
             isSphere = type == Form::Sphere && _SphereConstraint,
             hasTwoRadii =
                 (type == Form::Cone && _ConeConstraint) || (type == Form::Torus && _TorusConstraint);
  if (isCylinder || hasTwoRadii) expansion.axis = _FixedAxis;
  if (isCylinder || isSphere || hasTwoRadii) expansion.radius1 = _FixedRadius1;
  if (hasTwoRadii) expansion.radius2 = _FixedRadius2;
  // Cones and tori do not take the point, even if one is still stored from an earlier call for a
  // cylinder or sphere.
  if ((isCylinder || isSphere) && _PointConstraint) expansion.point = _FixedPoint;
  return expansion;
}
