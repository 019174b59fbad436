#include "VRKPolyCanonicFastRecognizeOper.h"
#include "recognition/fast_curve.h"
#include "recognition/fast_surface.h"

HRESULT VRKPolyCanonicFastRecognizeOper::Run(const VRKIPolyCurve& curve, VRKPolyGeometricForm& form) const {
  if (_Line) RecognizeLine(curve, _Tolerances, form);
  if (_Circle && form.GetType() == VRKPolyGeometricForm::Untyped) RecognizeCircle(curve, _Tolerances, form);
  return S_OK;
}

HRESULT VRKPolyCanonicFastRecognizeOper::Run(const VRKIPolySurface& surface,
                                             VRKPolyGeometricForm& form) const {
  form = VRKPolyGeometricForm();
  if (!_Plane && !_Cylinder && !_Cone && !_Sphere && !_Torus) return S_OK;
  if (surface.GetNbVertices() == 0) return E_FAIL;
  const FastSurface fast(surface, _Tolerances);
  if (!fast.HasNormals()) return S_OK;
  (_Plane && RecognizePlane(fast, form)) || (_Cylinder && RecognizeCylinder(fast, form)) ||
      (_Cone && RecognizeCone(fast, form)) || (_Sphere && RecognizeSphere(fast, form)) ||
      (_Torus && RecognizeTorus(fast, form));
  return S_OK;
}
