/*
 * Fits a form of known kind to points, starting from values the caller supplies, and reports how
 * well the points agree. Run checks the input, picks the FitFrom overload by type number and
 * stores the outcome in the recogniser's state, where GetMaxError finds it later.
 * ComputeQuadricCoeff uses the same state but replaces its points and computes a general quadric
 * instead.
 */
#include "recognition/fit_from_start.h"

#include "kernels/folded_angle.h"
#include "recognition/face_recognition.h"

namespace {

// A start without positive radii cannot be measured as a form, so it never replaces a fit.
bool HasRadii(const CylinderValues& cylinder) {
  return cylinder.radius > 0;
}
bool HasRadii(const TorusValues& torus) {
  return torus.minor > 0 && torus.major > 0;
}

// A fit that holds 75 percent of the points is returned without a look at the start. Below that
// the larger share wins: 60 against 70 gives the start, equal shares give the fit.
template <class Values>
MeasuredForm ChooseFitOrStart(const std::optional<Values>& fit, const Values& start,
                              std::span<const VRKMathPoint> points, double tolerance) {
  constexpr double kGoodShare = 75;  // percent
  const MeasuredForm fitted = fit ? Measure(*fit, points, tolerance) : MeasuredForm();
  if (fitted.measure.within >= kGoodShare || !HasRadii(start)) return fitted;
  const MeasuredForm given = Measure(start, points, tolerance);
  return given.measure.within > fitted.measure.within ? given : fitted;
}

}  // namespace

MeasuredForm FitFrom(const CylinderValues& start, std::span<const VRKMathPoint> points, double tolerance,
                     int iterationLimit) {
  return ChooseFitOrStart(FitCylinder(FitPoints(points), start, iterationLimit), start, points, tolerance);
}

// A cone whose axis left the start's by more than 60 degrees is fitted once more, from a half-angle of 0.
MeasuredForm FitFrom(const ConeValues& start, std::span<const VRKMathPoint> points, double tolerance) {
  constexpr double kLargestTurn = 60;  // degrees
  const FitPoints fitPoints(points);
  // The second try also follows when the first gives no fit or cannot be truncated. It must keep
  // to the same 60 degrees; if it fails too, nothing is returned, never the start itself.
  for (const double halfAngle : {start.halfAngle, 0.0}) {
    const auto fit = FitCone(fitPoints, {start.apex, start.axis, halfAngle});
    if (!fit || FoldedAngle(fit->axis, start.axis) > kLargestTurn) continue;
    if (const auto cone = Truncate(*fit, points)) return Measure(*cone, points, tolerance);
  }
  return {};
}

MeasuredForm FitFrom(const SphereValues& start, std::span<const VRKMathPoint> points, double tolerance) {
  const auto fit = FitSphere(FitPoints(points), start);
  return fit ? Measure(*fit, points, tolerance) : MeasuredForm();
}

MeasuredForm FitFrom(const TorusValues& start, std::span<const VRKMathPoint> points, double tolerance) {
  return ChooseFitOrStart(FitTorus(FitPoints(points), start), start, points, tolerance);
}

// Returns 1, with both outputs 0, for an unknown type, for points that are missing or not finite,
// without a mean plane, or when nothing was found.
int VRKPolyCanonicRecognizePolyFace::Run(int iType, std::span<const VRKMathPoint> iPoints, double iRadius1,
                                         double iRadius2, const VRKMathPoint& iPoint, double iHalfAngle,
                                         const VRKMathVector& iAxis, double iTol, double& oMaxDist,
                                         double& oPercentIn) {
  FaceRecognition& state = *_State;
  oMaxDist = oPercentIn = 0;
  state._Form.reset();
  state._IsFillet = false;
  state._FittedPoints.assign(iPoints.begin(), iPoints.end());
  // These numbers refer to earlier points; GetMaxError would use them as places in the new ones.
  state._ListOfPointsOK.RemoveAll();
  if (iType < 0 || iType > 4 || iPoints.empty()) return 1;
  // From here on a failure leaves an empty form as the verdict instead of no verdict.
  state._Form.emplace();
  const auto meanPlane = FindMeanPlane(iPoints);
  if (!FitPoints(iPoints).IsFinite() || !meanPlane) return 1;

  const VRKMathVector axis = iAxis.Normalized();
  MeasuredForm found;
  // A plane is not fitted from a start: the mean plane is measured as it is. For a torus, iRadius1
  // is the radius of the tube and iRadius2 that of the ring.
  if (iType == 0) found = Measure(PlaneValues{meanPlane->GetOrigin(), meanPlane->GetNormal()}, iPoints, iTol);
  if (iType == 1) found = FitFrom(CylinderValues{iPoint, axis, iRadius1}, iPoints, iTol, state._NbIterations);
  if (iType == 2) found = FitFrom(ConeValues{iPoint, iAxis, iHalfAngle}, iPoints, iTol);
  if (iType == 3) found = FitFrom(SphereValues{iPoint, iRadius1}, iPoints, iTol);
  if (iType == 4) found = FitFrom(TorusValues{iPoint, axis, iRadius1, iRadius2}, iPoints, iTol);
  // A missing fit comes back at an infinite distance and ends here.
  if (!std::isfinite(found.measure.largest)) return 1;
  oMaxDist = found.measure.largest;
  oPercentIn = found.measure.within;
  state._Form = found.form;
  // GetMaxError prefers the best form to the plain one, so one that exists must be renewed with
  // it.
  if (state._BestForm || iType == 0) state._BestForm = state._Form;
  return 0;
}

int VRKPolyCanonicRecognizePolyFace::ComputeQuadricCoeff(std::span<const VRKMathPoint> iPoints,
                                                         std::span<const VRKMathVector> iNormals,
                                                         VRKMathPoint& oCenter, VRKMathVector& oAxis,
                                                         std::array<double, 10>& oCoeff) {
  FaceRecognition& state = *_State;
  TakePoints(state, iPoints);
  // Has to follow TakePoints, which clears the normals. With another count, say 99 for 100 points,
  // they are ignored and the quadric is computed from points alone.
  if (iNormals.size() == state._Points.size()) state._Normals.assign(iNormals.begin(), iNormals.end());
  state._QuadricIsComputed = false;
  const bool isFound = state._Normals.empty() ? ComputeQuadricForInit(state) : ComputeQuadric(state);
  // The outputs are filled on failure too; only the return value tells whether they mean anything.
  oCoeff = state._QuadricCoeff;
  oCenter = state._QuadricCenter;
  oAxis = state._QuadricAxis;
  return isFound ? 0 : 1;
}
