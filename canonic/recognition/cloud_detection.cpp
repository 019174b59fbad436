#include "kernels/algebraic_quadric.h"
#include "kernels/folded_angle.h"
#include "mesh_tools/facet_sets.h"
#include "recognition/face_recognition.h"
#include "system/output.h"

namespace {

using Recogniser = VRKPolyCanonicRecognizePolyFace;

constexpr double kGoodShare = 90;  // percent of the points within the tolerance

Recogniser::Switches GetSwitches(const FaceRecognition& state) {
  Recogniser::Switches switches = state._DetectOption;
  if (state._Points.size() < 4) switches = {true};
  if (state._ForceDetection)
    for (int form = 0; form < 6; ++form) switches[form] = state._ForcedType == form + 1;
  return switches;
}

bool Cloud_DetectIsPlane(FaceRecognition& state) {
  const auto plane = FindMeanPlane(state._Points);
  if (!plane) return false;
  const PlaneValues form{plane->GetOrigin(), plane->GetNormal()};
  const bool isFlat = MeasureForm(form, state._Points, 0).largest <= state._TolOnVertices;
  if (!isFlat && !state._ForceDetection) return false;
  state._Form = form;
  SetBestForm(state, form);
  return true;
}

// Lines from which cylinders and cones are fitted: the quadric's axis, and under forced detection also the
// principal axes of the points.
std::vector<CylinderValues> GetAxisStarts(const FaceRecognition& state) {
  std::vector<CylinderValues> starts;
  if (state._QuadricAxis != VRKMathVector{}) starts.push_back({state._QuadricCenter, state._QuadricAxis});
  if (state._ForceDetection)
    if (const auto frame = InertialFrame_P(state._Points))
      for (const VRKMathVector& axis : frame->axes) starts.push_back({frame->centroid, axis});
  return starts;
}

bool Cloud_DetectIsCylinder(FaceRecognition& state) {
  constexpr double kLargestTurn = 60;  // degrees between the axes of the start and of the fit
  for (const CylinderValues& start : GetAxisStarts(state)) {
    const auto cylinder = FitCylinder(*state._FitPoints, start);
    if (!cylinder) continue;
    Test_wrt_BestForm(state, *cylinder);
    if (state._MaxRadiusIsSet && cylinder->radius > state._MaxRadius) continue;
    const bool isOnCylinder = MeasureForm(*cylinder, state._Points, 0).largest <= state._TolOnVertices;
    if (!isOnCylinder || FoldedAngle(cylinder->axis, start.axis) > kLargestTurn) continue;
    state._Form = *cylinder;
    return true;
  }
  return false;
}

bool Cloud_DetectIsCone(FaceRecognition& state) {
  constexpr double kLargestHalfAngle = 75;  // degrees
  for (const CylinderValues& start : GetAxisStarts(state)) {
    const auto fit = FitCone(*state._FitPoints, {start.point, start.axis, 0});
    if (!fit || std::abs(fit->halfAngle) * VRKRadianToDegree > kLargestHalfAngle) continue;
    const auto cone = Truncate(*fit, state._Points);
    if (!cone) continue;
    Test_wrt_BestForm(state, *cone);
    const double tolerance = std::max(state._TolOnVertices, std::min(cone->radius1 / 100, 0.1));
    const FormMeasure measure = MeasureForm(*cone, state._Points, tolerance);
    if (cone->radius1 > state._MaxRadius || measure.largest > cone->radius1 / 2 ||
        measure.within <= kGoodShare)
      continue;
    state._Form = *cone;
    return true;
  }
  return false;
}

// A drawn plane gives way only to a sphere that holds more of the points: within its noise any small flat
// piece lies on a wide one, too.
void Cloud_DetectIsSphere(FaceRecognition& state) {
  const auto sphere = FitSphere(*state._FitPoints, {state._SphereCenterInit, 0});
  if (!sphere) return;
  Test_wrt_BestForm(state, *sphere);
  const FormMeasure measure = MeasureForm(*sphere, state._Points, state._TolOnVertices);
  const int nbOnPlane = Is<PlaneValues>(*state._Form) ? state._ListOfPointsOK.Size() : 0;
  const double ofPlane = 100.0 * nbOnPlane / static_cast<double>(state._Points.size());
  if (sphere->radius <= state._MaxRadius && measure.within > std::max(kGoodShare, ofPlane))
    state._Form = *sphere;
}

void StartFromCentroid(FaceRecognition& state) {
  state._FitPoints.emplace(state._Points);
  state._QuadricCenter = state._SphereCenterInit = state._FitPoints->GetCentre();
  state._QuadricAxis = {};
}

}  // namespace

int RunOnCloud(FaceRecognition& state) {
  if (!state._IsPointSet || state._Points.empty()) {
    VRKHVMOutput::GetOut() << (state._IsPointSet ? " Invalide data \n" : " POINTEUR NULL  \n");
    return 1;
  }
  state._FiltreAlignPts = true;
  ClearForms(state);
  state._FixedConstraintForm = false;
  if (!state._MaxRadiusIsSet)
    state._MaxRadius = std::max(state._MaxRadius, GetBoxOfPoints(state._Points).GetDiagonal() / 100);

  const Recogniser::Switches switches = GetSwitches(state);
  const bool isCurvedWanted =
      switches[Recogniser::Cylinder] || switches[Recogniser::Cone] || switches[Recogniser::Sphere];
  StartFromCentroid(state);
  if (switches[Recogniser::Plane] && state._AllPointsOK) {
    if (Cloud_DetectIsPlane(state)) return 0;
  } else if (switches[Recogniser::Plane]) {
    RansacForPlaneDetection(state, nullptr);  // a sphere through more of the points may still replace it
  } else if (isCurvedWanted && !StartFromQuadric(state)) {
    return 1;
  }
  if (!isCurvedWanted || IsFlat(*InertialFrame_P(state._Points))) return 0;
  if (switches[Recogniser::Cylinder] && Cloud_DetectIsCylinder(state)) return 0;
  if (switches[Recogniser::Cone] && Cloud_DetectIsCone(state)) return 0;
  if (switches[Recogniser::Sphere]) Cloud_DetectIsSphere(state);
  return 0;
}
