#include "kernels/algebraic_quadric.h"
#include "kernels/folded_angle.h"
#include "kernels/form_judge.h"
#include "mesh_tools/facet_sets.h"
#include "recognition/face_candidates.h"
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

// The form of the points. A later one takes the place of the one before only where it is nearer by more than
// chance: within its noise any pipe lies on cones, and any small flat piece on a wide ball, too.
class NearestForm {
 public:
  explicit NearestForm(FaceRecognition& state) : m_State(state) {
    if (!IsNothing(*state._Form)) m_Square = GetMeanSquare(*state._Form, state._Points);
  }

  void Offer(const CanonicForm& form, double chance = kChance) {
    const double square = GetMeanSquare(form, m_State._Points);
    if (!IsNothing(*m_State._Form) && !IsNearerThanByChance(square, m_Square, m_State._Points.size(), chance))
      return;
    m_State._Form = form;
    m_Square = square;
  }

 private:
  FaceRecognition& m_State;
  double m_Square = VRKMathInfinite;  // mean, of the points' distances from the form
};

std::vector<CylinderValues> GetPrincipalAxes(const FaceRecognition& state) {
  std::vector<CylinderValues> lines;
  if (const auto frame = InertialFrame_P(state._Points))
    for (const VRKMathVector& axis : frame->axes) lines.push_back({frame->centroid, axis});
  return lines;
}

std::vector<CylinderValues> GetAxisOfQuadric(const FaceRecognition& state) {
  if (state._QuadricAxis == VRKMathVector{}) return {};
  return {{state._QuadricCenter, state._QuadricAxis}};
}

// With so many of the points on it, percent.
void DetectCylinder(FaceRecognition& state, std::span<const CylinderValues> starts, double fewest,
                    NearestForm& nearest) {
  constexpr double kLargestTurn = 60;  // degrees between the axes of the start and of the fit
  for (const CylinderValues& start : starts) {
    const auto cylinder = FitCylinder(*state._FitPoints, start);
    if (!cylinder) continue;
    Test_wrt_BestForm(state, *cylinder);
    if (cylinder->radius <= GetMaxRadius(state) &&
        MeasureForm(*cylinder, state._Points, state._TolOnVertices).within >= fewest &&
        FoldedAngle(cylinder->axis, start.axis) <= kLargestTurn)
      nearest.Offer(*cylinder);
  }
}

void DetectCone(FaceRecognition& state, std::span<const CylinderValues> starts, NearestForm& nearest) {
  constexpr double kLargestHalfAngle = AllowNominal(75);  // degrees
  // Narrow chamfers lie on balls, too, and are more common than such zones of balls.
  constexpr double kChanceOfBall = 2;
  for (const CylinderValues& start : starts) {
    const auto fit = FitCone(*state._FitPoints, {start.point, start.axis, 0});
    if (!fit || std::abs(fit->halfAngle) * VRKRadianToDegree > kLargestHalfAngle) continue;
    const auto cone = Truncate(*fit, state._Points);
    if (!cone) continue;
    Test_wrt_BestForm(state, *cone);
    const double tolerance = std::max(state._TolOnVertices, std::min(cone->radius1 / 100, 0.1));
    const FormMeasure measure = MeasureForm(*cone, state._Points, tolerance);
    if (cone->radius1 <= GetMaxRadius(state) && measure.largest <= cone->radius1 / 2 &&
        measure.within > kGoodShare)
      nearest.Offer(*cone, Is<SphereValues>(*state._Form) ? kChanceOfBall : kChance);
  }
}

double GetShareOfPlane(const FaceRecognition& state) {
  return 100.0 * state._ListOfPointsOK.Size() / static_cast<double>(state._Points.size());
}

// A tolerance that the caller has set says how far a plane may be off its points: it gives way only to a ball
// that holds more of them. Without one shallow domes are balls, too.
void DetectSphere(FaceRecognition& state, NearestForm& nearest) {
  const auto sphere = FitSphere(*state._FitPoints, {state._SphereCenterInit, 0});
  if (!sphere) return;
  Test_wrt_BestForm(state, *sphere);
  const double share = MeasureForm(*sphere, state._Points, state._TolOnVertices).within;
  if (sphere->radius > GetMaxRadius(state) || share <= kGoodShare) return;
  if (Is<PlaneValues>(*state._Form) && state._TolOnVerticesIsSet) {
    if (share > GetShareOfPlane(state)) state._Form = *sphere;
  } else {
    nearest.Offer(*sphere);
  }
}

// Whether nine tenths of the points lie on a plane: wide forms hold them, too, and narrow ones lean on them.
bool IsNearlyFlat(const FaceRecognition& state) {
  const auto plane = FindMeanPlane(state._Points);
  return !plane ||
         MeasureForm(PlaneValues{plane->GetOrigin(), plane->GetNormal()}, state._Points, state._TolOnVertices)
                 .within > kGoodShare;
}

// Cylinders, balls and cones, in that order. A cylinder that is forced, or whose axis is but guessed, holds
// every point; so does one that needs no comparison with the others.
void DetectCurvedForms(FaceRecognition& state, const Recogniser::Switches& on) {
  constexpr double kAll = 100;  // percent
  const auto isHeldByCylinder = [&] {
    return state._TolOnVerticesIsSet && Is<CylinderValues>(*state._Form) &&
           GetLargestDistance(*state._Form, state._Points) <= state._TolOnVertices;
  };
  NearestForm nearest(state);
  std::vector<CylinderValues> starts = GetAxisOfQuadric(state);
  if (on[Recogniser::Cylinder])
    DetectCylinder(state, starts, state._ForceDetection ? kAll : kGoodShare, nearest);
  if (isHeldByCylinder()) return;
  if (on[Recogniser::Sphere]) DetectSphere(state, nearest);
  // Points in four rows lie on two planes as well, and that quadric names no axis.
  if (IsNothing(*state._Form) &&
      (state._ForceDetection || (!on[Recogniser::Plane] && !IsNearlyFlat(state)))) {
    const std::vector<CylinderValues> axes = GetPrincipalAxes(state);
    if (on[Recogniser::Cylinder]) DetectCylinder(state, axes, kAll, nearest);
    if (isHeldByCylinder()) return;
    starts.insert(starts.end(), axes.begin(), axes.end());
  }
  if (on[Recogniser::Cone]) DetectCone(state, starts, nearest);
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
  state._BoxDiagonal = GetBoxOfPoints(state._Points).GetDiagonal();

  const Recogniser::Switches switches = GetSwitches(state);
  const bool isCurvedWanted =
      switches[Recogniser::Cylinder] || switches[Recogniser::Cone] || switches[Recogniser::Sphere];
  StartFromCentroid(state);
  if (switches[Recogniser::Plane] && state._AllPointsOK) {
    if (Cloud_DetectIsPlane(state) && state._TolOnVerticesIsSet) return 0;
  } else if (switches[Recogniser::Plane]) {
    RansacForPlaneDetection(state, nullptr);  // a ball may still replace it
  } else if (isCurvedWanted && !StartFromQuadric(state)) {
    return 1;
  }
  if (isCurvedWanted && !IsFlat(*InertialFrame_P(state._Points))) DetectCurvedForms(state, switches);
  return 0;
}
