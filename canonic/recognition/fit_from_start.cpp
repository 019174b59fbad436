#include "kernels/folded_angle.h"
#include "recognition/face_recognition.h"

namespace {

using Form = VRKPolyGeometricForm;

struct MeasuredForm {
  Form form;
  FormMeasure measure;
};

MeasuredForm Measure(const Form& form, std::span<const VRKMathPoint> points, double tolerance) {
  return {form, MeasureForm(form, points, tolerance)};
}

bool HasRadii(const CylinderValues& cylinder) {
  return cylinder.radius > 0;
}
bool HasRadii(const TorusValues& torus) {
  return torus.minor > 0 && torus.major > 0;
}

// A poor fit gives way to its start when that holds more points.
template <class Values>
MeasuredForm ChooseFitOrStart(const std::optional<Values>& fit, const Values& start,
                              std::span<const VRKMathPoint> points, double tolerance) {
  constexpr double kGoodShare = 75;  // percent
  const MeasuredForm fitted = Measure(fit ? MakeRecord(*fit) : Form(), points, tolerance);
  if (fitted.measure.within >= kGoodShare || !HasRadii(start)) return fitted;
  const MeasuredForm given = Measure(MakeRecord(start), points, tolerance);
  return given.measure.within > fitted.measure.within ? given : fitted;
}

struct Start {
  double radius1, radius2;
  VRKMathPoint point;
  double halfAngle;
  VRKMathVector axis;
};

MeasuredForm FitCylinderFrom(const Start& start, std::span<const VRKMathPoint> points, double tolerance,
                             int iterationLimit) {
  const CylinderValues cylinder{start.point, start.axis.Normalized(), start.radius1};
  return ChooseFitOrStart(FitCylinder(FitPoints(points), cylinder, iterationLimit), cylinder, points,
                          tolerance);
}

MeasuredForm FitTorusFrom(const Start& start, std::span<const VRKMathPoint> points, double tolerance) {
  const TorusValues torus{start.point, start.axis.Normalized(), start.radius1, start.radius2};
  return ChooseFitOrStart(FitTorus(FitPoints(points), torus), torus, points, tolerance);
}

MeasuredForm FitSphereFrom(const Start& start, std::span<const VRKMathPoint> points, double tolerance) {
  const auto fit = FitSphere(FitPoints(points), {start.point, start.radius1});
  return fit ? Measure(MakeRecord(*fit), points, tolerance) : MeasuredForm();
}

// A cone whose axis left the start's by more than 60 degrees is fitted once more, from a half-angle of 0.
MeasuredForm FitConeFrom(const Start& start, std::span<const VRKMathPoint> points, double tolerance) {
  constexpr double kLargestTurn = 60;  // degrees
  const FitPoints fitPoints(points);
  for (const double halfAngle : {start.halfAngle, 0.0}) {
    const auto fit = FitCone(fitPoints, {start.point, start.axis, halfAngle});
    if (!fit || FoldedAngle(fit->axis, start.axis) > kLargestTurn) continue;
    if (const auto cone = Truncate(*fit, points)) return Measure(MakeRecord(*cone), points, tolerance);
  }
  return {};
}

}  // namespace

int VRKPolyCanonicRecognizePolyFace::Run(int iType, std::span<const VRKMathPoint> iPoints, double iRadius1,
                                         double iRadius2, const VRKMathPoint& iPoint, double iHalfAngle,
                                         const VRKMathVector& iAxis, double iTol, double& oMaxDist,
                                         double& oPercentIn) {
  FaceRecognition& state = *_State;
  oMaxDist = oPercentIn = 0;
  state._Form.reset();
  if (iType < 0 || iType > 4 || iPoints.empty()) return 1;
  state._Form.emplace().SetFreeSurf();
  const auto meanPlane = FindMeanPlane(iPoints);
  if (!FitPoints(iPoints).IsFinite() || !meanPlane) return 1;

  const Start start{iRadius1, iRadius2, iPoint, iHalfAngle, iAxis};
  MeasuredForm found;
  if (iType == 0) {
    Form plane;
    plane.SetPlane(meanPlane->GetOrigin(), meanPlane->GetNormal());
    found = Measure(plane, iPoints, iTol);
  }
  if (iType == 1) found = FitCylinderFrom(start, iPoints, iTol, state._NbIterations);
  if (iType == 2) found = FitConeFrom(start, iPoints, iTol);
  if (iType == 3) found = FitSphereFrom(start, iPoints, iTol);
  if (iType == 4) found = FitTorusFrom(start, iPoints, iTol);
  if (!std::isfinite(found.measure.largest)) return 1;
  oMaxDist = found.measure.largest;
  oPercentIn = found.measure.within;
  state._Form = found.form;
  if (state._BestForm || iType == 0) state._BestForm = found.form;
  return 0;
}

int VRKPolyCanonicRecognizePolyFace::ComputeQuadricCoeff(std::span<const VRKMathPoint> iPoints,
                                                         std::span<const VRKMathVector> iNormals,
                                                         VRKMathPoint& oCenter, VRKMathVector& oAxis,
                                                         std::array<double, 10>& oCoeff) {
  FaceRecognition& state = *_State;
  TakePoints(state, iPoints);
  if (iNormals.size() == state._Points.size()) state._Normals.assign(iNormals.begin(), iNormals.end());
  const bool isFound = state._Normals.empty() ? ComputeQuadricForInit(state) : ComputeQuadric(state);
  oCoeff = state._QuadricCoeff;
  oCenter = state._QuadricCenter;
  oAxis = state._QuadricAxis;
  return isFound ? 0 : 1;
}
