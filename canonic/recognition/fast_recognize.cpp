#include "VRKPolyCanonicFastRecognizeOper.h"
#include "kernels/form_record.h"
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
  CanonicForm found;
  if (_Plane) found = RecognizePlane(fast);
  if (_Cylinder && IsNothing(found)) found = RecognizeCylinder(fast);
  if (_Cone && IsNothing(found)) found = RecognizeCone(fast);
  if (_Sphere && IsNothing(found)) found = RecognizeSphere(fast);
  if (_Torus && IsNothing(found)) found = RecognizeTorus(fast);
  form = MakeRecord(found);
  return S_OK;
}
