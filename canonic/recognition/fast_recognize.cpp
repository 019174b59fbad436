#include <algorithm>
#include <cmath>

#include "VRKPolyCanonicFastRecognizeOper.h"
#include "kernels/form_record.h"
#include "kernels/scale_limit.h"
#include "recognition/even_circle.h"
#include "recognition/face_alone.h"
#include "recognition/fast_curve.h"
#include "recognition/fast_surface.h"

namespace {

double GetFarthestCoordinate(const VRKMathBox& box) {
  double farthest = 0;
  for (const VRKMathPoint& p : {box.GetLowLimit(), box.GetHighLimit()})
    farthest = std::max({farthest, std::abs(p.x), std::abs(p.y), std::abs(p.z)});
  return farthest;
}

}  // namespace

// The smallest thing that the default limits suit is 8 mm long: its ovals are no circles yet. A vertex may
// still be as far off as a file with six digits puts it.
VRKPolyFastRecognizeTolerances VRKPolyCanonicFastRecognizeOper::GetTolerances(const VRKMathBox& box) const {
  constexpr double kSmallest = 8, kSixDigits = 5e-6;  // the second one a share of a coordinate
  const double unit = std::min(1.0, box.GetDiagonal() / kSmallest);
  VRKPolyFastRecognizeTolerances tolerances = _Tolerances;
  tolerances.Sag = _IsSagSet ? AllowNominal(tolerances.Sag) : unit * tolerances.Sag;
  if (!_IsExactSet)
    tolerances.Exact = std::min(tolerances.Exact,
                                std::max(unit * tolerances.Exact, kSixDigits * GetFarthestCoordinate(box)));
  return tolerances;
}

HRESULT VRKPolyCanonicFastRecognizeOper::Run(const VRKIPolyCurve& curve, VRKPolyGeometricForm& form) const {
  const VRKPolyFastRecognizeTolerances tolerances = GetTolerances(curve.GetBoundingBox());
  if (_Line) RecognizeLine(curve, tolerances, form);
  if (!_Circle || form.GetType() != VRKPolyGeometricForm::Untyped) return S_OK;
  // A Sag that is set bounds how deep edges lie inside their circle, and so do curved middles.
  const bool mayBeDeep = !_IsSagSet && !tolerances.UseUVInterpolation;
  if (const auto circle = mayBeDeep ? FindEvenCircle(curve) : std::nullopt)
    form.SetCircle(circle->point, circle->axis, circle->radius);
  else
    RecognizeCircle(curve, tolerances, form);
  return S_OK;
}

HRESULT VRKPolyCanonicFastRecognizeOper::Run(const VRKIPolySurface& given, VRKPolyGeometricForm& form) const {
  form = VRKPolyGeometricForm();
  if (!_Plane && !_Cylinder && !_Cone && !_Sphere && !_Torus) return S_OK;
  if (given.GetNbVertices() == 0) return E_FAIL;
  const FaceAlone face(given);
  const VRKIPolySurface& surface = face.Get();
  const VRKPolyFastRecognizeTolerances tolerances = GetTolerances(surface.GetBoundingBox());
  const FastSurface fast(surface, tolerances);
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
