#pragma once

#include "../host/mesh/curve.h"
#include "../host/mesh/mesh.h"
#include "../host/patches/geometric_form.h"

// Limits within which every vertex, normal and triangle must agree with a form.
struct VRKPolyFastRecognizeTolerances {
  double Sag = 0.1;      // distance of a triangle's or edge's middle, model units
  double Align = 0.1;    // on the scalar product of unit vectors; no angle
  double Exact = 0.001;  // distance of a vertex, model units
  // Measure curved middles, interpolated from vertex normals or tangents, in place of flat ones.
  bool UseUVInterpolation = false;
};

// Tells whether a whole curve is a line or a circle, or a whole surface a plane, cylinder, cone, sphere or
// torus. Nothing is recognised unless it is switched on; the first form that fits ends the search, in the
// order plane, cylinder, cone, sphere, torus.
//
//   VRKPolyCanonicFastRecognizeOper recogniser;
//   recogniser.SetCylinderRecognition(true);
//   VRKPolyGeometricForm form;
//   recogniser.Run(surface, form);
//   if (form.GetCylinderParameters(point, axis, radius)) …
//
// Sag and Exact, as long as they are not set, shrink with things smaller than 8, so that these have the same
// form in millimetres, inches and metres.
class VRK_EXPORT VRKPolyCanonicFastRecognizeOper {
 public:
  int SetPlaneRecognition(bool on) { return Set(_Plane, on); }
  int SetCylinderRecognition(bool on) { return Set(_Cylinder, on); }
  int SetConeRecognition(bool on) { return Set(_Cone, on); }
  int SetSphereRecognition(bool on) { return Set(_Sphere, on); }
  int SetTorusRecognition(bool on) { return Set(_Torus, on); }
  int SetLineRecognition(bool on) { return Set(_Line, on); }
  int SetCircleRecognition(bool on) { return Set(_Circle, on); }
  int SetToleranceSag(double value) {
    _IsSagSet = true;
    return Set(_Tolerances.Sag, value);
  }
  int SetToleranceAlign(double value) { return Set(_Tolerances.Align, value); }
  int SetToleranceExact(double value) {
    _IsExactSet = true;
    return Set(_Tolerances.Exact, value);
  }
  int SetUseUVInterpolation(bool on) { return Set(_Tolerances.UseUVInterpolation, on); }
  HRESULT SetToleranceAlignExact(double) { return E_FAIL; }  // there is no such tolerance here

  // 0; the form stays when the curve is neither. All vertices of a line lie within 0.01 radians of its last
  // one, seen from the first, whatever the tolerances. A closed outline of twelve corners or more that stand
  // evenly on a circle is one, unless a Sag is set; so is an open one of four or more, in exact steps of up
  // to 30 degrees.
  HRESULT Run(const VRKIPolyCurve& curve, VRKPolyGeometricForm& form) const;
  // The form comes back untyped when nothing fits. E_FAIL for a surface without vertices.
  HRESULT Run(const VRKIPolySurface& surface, VRKPolyGeometricForm& form) const;

 private:
  template <class T>
  static int Set(T& member, T value) {
    member = value;
    return 0;
  }

  VRKPolyFastRecognizeTolerances GetTolerances(const VRKMathBox& box) const;  // of a thing in this box

  bool _Plane = false, _Cylinder = false, _Sphere = false, _Cone = false, _Torus = false, _Line = false,
       _Circle = false;
  VRKPolyFastRecognizeTolerances _Tolerances;
  bool _IsSagSet = false, _IsExactSet = false;
};
