#include "VRKPolySegm_Utilities.h"
#include "math/box.h"
#include "recognition/face_candidates.h"

namespace {

using Form = VRKPolyGeometricForm;

// The distances that a form may have from the face: a share of its radii, or _TolCheck when that is larger.
double GetLimit(const FaceRecognition& state, double share) {
  return state._TolCheck < 1 ? std::max(state._TolCheck, share) : share;
}

bool IsNearEnough(const FaceRecognition& state, const Form& form, double distance) {
  VRKMathPoint point, point2;
  VRKMathVector axis;
  double radius = 0, radius2 = 0;
  if (form.GetTorusParameters(point, axis, radius, radius2))
    return distance <= GetLimit(state, std::max(radius, radius2) / 10) &&
           distance <= GetLimit(state, std::min(radius, radius2) / 2);
  if (form.GetCylinderParameters(point, axis, radius) || form.GetSphereParameters(point, radius) ||
      form.GetConeParameters(point, point2, axis, radius, radius2))
    return distance <= GetLimit(state, std::max(radius, radius2) / 10);
  return true;
}

// Lines along a cylinder or cone on which vertices stand.
std::size_t CountGenerators(const VRKMathPlane& acrossAxis, std::span<const VRKMathPoint> points) {
  constexpr double kSameLine = 0.01;  // radians
  std::vector<double> angles;
  for (const VRKMathPoint& p : points) {
    double u = 0, v = 0;
    acrossAxis.Project(p, u, v);
    angles.push_back(std::atan2(v, u));
  }
  std::sort(angles.begin(), angles.end());
  std::size_t count = 1;
  for (std::size_t i = 1; i < angles.size(); ++i)
    if (angles[i] - angles[i - 1] > kSameLine) ++count;
  return count;
}

// Triangles of a coarse mesh stand off a form that passes exactly through their corners, as the walls of a
// prism do. A prism whose walls stand off so far has at most six.
bool IsExactButCoarse(const FaceRecognition& state, const Form& form) {
  constexpr std::size_t kFewestGenerators = 8;  // six, of which one may be split where the angles begin
  VRKMathPoint point, point2;
  VRKMathVector axis;
  double radius = 0, radius2 = 0;
  if (!form.GetCylinderParameters(point, axis, radius) &&
      !form.GetConeParameters(point, point2, axis, radius, radius2))
    return false;
  return MeasureForm(form, state._Points, 0).largest < kExact * state._BoxDiagonal &&
         CountGenerators(VRKMathPlane(point, axis), state._Points) >= kFewestGenerators;
}

bool CheckResult(FaceRecognition& state) {
  if (!state._Form || state._FilteredCenters.empty()) return true;
  const double distance = MeasureForm(*state._Form, state._FilteredCenters, 0).largest;
  if (IsNearEnough(state, *state._Form, distance) ||
      (IsNearEnough(state, *state._Form, distance / 2) && IsExactButCoarse(state, *state._Form)))
    return true;
  state._Form->SetFreeSurf();
  return false;
}

// A point set has no triangles, and is measured whole.
double GetError(const FaceRecognition& state, const Form& form) {
  const bool isByTriangles = form.IsCone();
  const std::vector<VRKMathPoint>& points = state._IsPointSet ? state._Points
                                            : isByTriangles   ? state._FilteredCenters
                                                              : state._FilteredPoints;
  return MeasureForm(form, points, 0).largest;
}

Form MakeCandidate(int kind, const VRKMathPoint& point1, const VRKMathPoint& point2,
                   const VRKMathVector& axis, double radius1, double radius2) {
  using Recogniser = VRKPolyCanonicRecognizePolyFace;
  Form form;
  switch (kind - 1) {
    case Recogniser::Cylinder:
      form.SetCylinder(point1, axis, radius1);
      break;
    case Recogniser::Cone:
      form.SetCone(point1, point2, axis, radius1, radius2);
      break;
    case Recogniser::Sphere:
      form.SetSphere(point1, radius1);
      break;
    case Recogniser::Torus:
      form.SetTorus(point1, axis, radius1, radius2);
      break;
    default:
      break;  // planes and fillets have no candidates
  }
  return form;
}

// The found form takes the place of the given one when it lies nearer to the triangles.
void Replace(FaceRecognition& state, const Form& given, const Form& found) {
  if (MeasureForm(found, state._FilteredCenters, 0).largest <
      MeasureForm(given, state._FilteredCenters, 0).largest)
    state._Form = found;
}

// Refits what the detectors found on thinned borders, and lets GetMaxError measure the verdict.
void VerifyForm(FaceRecognition& state) {
  VRKMathPoint point, point2;
  VRKMathVector axis;
  double radius = 0, radius2 = 0;
  if (state._Form->GetCylinderParameters(point, axis, radius))
    TestAndVerifyCylinder(state, point, axis, radius);
  else if (state._Form->GetConeParameters(point, point2, axis, radius, radius2))
    TestAndVerifyCone(state, point, point2, axis, radius, radius2);
  if (state._BestForm && state._Form->GetType() != Form::FreeSurface) SetBestForm(state, *state._Form);
}

}  // namespace

bool CheckCylinderResult(FaceRecognition& state) {
  return CheckResult(state);
}
bool CheckConeResult(FaceRecognition& state) {
  return CheckResult(state);
}
bool CheckSphereResult(FaceRecognition& state) {
  return CheckResult(state);
}
bool CheckTorusResult(FaceRecognition& state) {
  return CheckResult(state);
}

std::optional<VRKMathPlane> FindMeanPlane(std::span<const VRKMathPoint> points) {
  VRKMathPlane frame, plane;
  if (VRKPolySegm_Utilities::ComputeMeanPlane_P(points, frame, false) != 0) return std::nullopt;
  VRKMathBox box;  // in the plane
  for (const VRKMathPoint& p : points) {
    VRKMathPoint uv;
    frame.Project(p, uv.x, uv.y);
    box.AddInside(uv);
  }
  const VRKMathVector extents = box.GetHighLimit() - box.GetLowLimit();
  if (!(extents.y > 1e-9 * extents.x)) return std::nullopt;
  VRKPolySegm_Utilities::ComputeMeanPlane_P(points, plane, true);
  return plane;
}

bool DetectIsPlane(FaceRecognition& state) {
  if (!state._Form) return false;
  VRKMathBox box;
  for (const VRKMathPoint& p : state._Points) box.AddInside(p);
  state._BoxDiagonal = box.GetDiagonal();
  double tolerance = std::min(0.001 * state._BoxDiagonal, state._TolAlignExact);
  if (state._TolOnVerticesIsSet) tolerance = std::max(tolerance, state._TolOnVertices);
  const auto plane = FindMeanPlane(state._Points);
  if (!plane) return false;
  Form form;
  form.SetPlane(plane->GetOrigin(), plane->GetNormal());
  if (state._ForceDetection) {
    if (state._BestForm) SetBestForm(state, form);
    return true;
  }
  const double fewest = state._Points.size() > 10 ? 95 : 100;
  if (MeasureForm(form, state._Points, tolerance).within < fewest) return false;
  state._Form = form;
  return true;
}

void SetBestForm(FaceRecognition& state, const Form& form) {
  state._BestForm = form;
  state._BestFormError = GetError(state, form);
}

void Test_wrt_BestForm(FaceRecognition& state, const VRKMathPoint& point1, const VRKMathPoint& point2,
                       const VRKMathVector& axis, double radius1, double radius2) {
  if (!state._BestForm || !state._ForceDetection) return;
  const Form candidate = MakeCandidate(state._ForcedType, point1, point2, axis, radius1, radius2);
  const double error = GetError(state, candidate);
  // To a form that has run away to infinity all distances round to 0.
  const bool isFar = std::max(radius1, radius2) > VRKGetDefaultTolerance().GetLargeValue();
  if (!std::isfinite(error) || isFar) return;
  if (state._BestForm->GetType() == candidate.GetType() && state._BestFormError <= error) return;
  state._BestForm = candidate;
  state._BestFormError = error;
}

void TestAndVerifyCylinder(FaceRecognition& state, const VRKMathPoint& point, const VRKMathVector& axis,
                           double radius) {
  if (!state._Form || state._FilteredPoints.empty()) return;
  const CylinderValues given{point, axis, radius};
  const auto fit = FitCylinder(*state._FitPoints, given);
  if (!fit) return;
  Test_wrt_BestForm(state, fit->point, fit->point, fit->axis, fit->radius, fit->radius);
  Replace(state, MakeRecord(given), MakeRecord(*fit));
}

void TestAndVerifyCone(FaceRecognition& state, const VRKMathPoint& centre1, const VRKMathPoint& centre2,
                       const VRKMathVector& axis, double radius1, double radius2) {
  if (!state._Form || state._FilteredPoints.empty()) return;
  const double halfAngle = std::atan2(std::abs(radius2 - radius1), centre1.DistanceTo(centre2));
  const auto fit = FitCone(*state._FitPoints, {centre1, axis, halfAngle});
  if (!fit) return;
  const auto cone = Truncate(*fit, state._FilteredPoints);
  if (!cone) return;
  Test_wrt_BestForm(state, cone->centre1, cone->centre2, cone->axis, cone->radius1, cone->radius2);
  Replace(state, MakeRecord(TruncatedCone{centre1, centre2, axis, radius1, radius2}), MakeRecord(*cone));
}

void VRKPolyCanonicRecognizePolyFace::GetType(VRKPolyGeometricForm& oForm) {
  FaceRecognition& state = *_State;
  if (!state._Form) return;
  const bool isVerified = !state._FiltreAlignPts || state._FixedConstraintForm;
  if (!isVerified) VerifyForm(state);
  oForm = *state._Form;
  if (isVerified || !state._ForceDetection || !state._BestForm) return;
  oForm = *state._BestForm;
  if (!state._TolOnVerticesIsSet && !IsNearEnough(state, oForm, state._BestFormError)) oForm.SetFreeSurf();
}
