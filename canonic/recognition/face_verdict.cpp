#include "VRKPolySegm_Utilities.h"
#include "kernels/normal_errors.h"
#include "mesh_tools/facet_sets.h"
#include "recognition/face_candidates.h"

namespace {

// The distances that a form may have from the face: a share of its radii, or _TolCheck when that is larger.
double GetLimit(const FaceRecognition& state, double share) {
  return state._TolCheck < ScaleLimit(state, 1) ? std::max(state._TolCheck, share) : share;
}

bool IsNearEnough(const FaceRecognition& state, const CanonicForm& form, double distance) {
  if (IsNothing(form) || Is<PlaneValues>(form)) return true;
  const auto [first, second] = GetRadii(form);
  return distance <= GetLimit(state, std::max(first, second) / 10) &&
         (!Is<TorusValues>(form) || distance <= GetLimit(state, std::min(first, second) / 2));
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
// prism do, or nearly so where a mesher has moved them. A prism whose walls stand off so far has at most six,
// and few corners lie on a ball by chance: those of a box do, too.
bool IsExactButCoarse(const FaceRecognition& state, const CanonicForm& form) {
  constexpr double kOfSag = 0.05;
  constexpr std::size_t kFewestGenerators = 8;  // six, of which one may be split where the angles begin
  if (IsNothing(form) || Is<TorusValues>(form)) return false;
  const double exact = std::max(kRounded * state._BoxDiagonal, kOfSag * state._MeshSag);
  if (!(MeasureForm(form, state._Points, 0).largest < exact)) return false;
  return Is<SphereValues>(form) ? state._Points.size() >= kEnoughVertices
                                : CountGenerators(VRKMathPlane(GetPoint(form), GetAxis(form)),
                                                  state._Points) >= kFewestGenerators;
}

// Where a ring has few triangles round it, they stand off its tube by more than the tube is thick: the sag of
// a round of 1 mm on a shaft of 180 mm. The corners then tell the tube, and the sag how far the triangles may
// be.
bool IsTorusOfCoarseRing(const FaceRecognition& state, const CanonicForm& form, double distance) {
  constexpr double kOnTube = 0.2;  // farthest corner, a share of the smaller radius
  constexpr double kInSag = 1.5;   // farthest middle; that of another triangle than the one that bulges most
  return Is<TorusValues>(form) && distance <= kInSag * state._MeshSag &&
         GetLargestDistance(form, state._Points) <= kOnTube * GetSmallestRadius(form);
}

bool CheckResult(FaceRecognition& state) {
  if (!state._Form || state._FilteredCenters.empty()) return true;
  const double distance = MeasureForm(*state._Form, state._FilteredCenters, 0).largest;
  const bool isNear =
      IsNearEnough(state, *state._Form, distance) ||
      (IsNearEnough(state, *state._Form, distance / 2) && IsExactButCoarse(state, *state._Form)) ||
      IsTorusOfCoarseRing(state, *state._Form, distance);
  if (isNear && distance <= kFarthestFromForm * state._BoxDiagonal) return true;
  state._Form.emplace();
  return false;
}

// A point set has no triangles, and is measured whole.
double GetError(const FaceRecognition& state, const CanonicForm& form) {
  const bool isByTriangles = Is<TruncatedCone>(form);
  const std::vector<VRKMathPoint>& points = state._IsPointSet ? state._Points
                                            : isByTriangles   ? state._FilteredCenters
                                                              : state._FilteredPoints;
  return MeasureForm(form, points, 0).largest;
}

// The found form takes the place of the given one when it lies nearer to the triangles.
void Replace(FaceRecognition& state, const CanonicForm& given, const CanonicForm& found) {
  if (MeasureForm(found, state._FilteredCenters, 0).largest <
      MeasureForm(given, state._FilteredCenters, 0).largest)
    state._Form = found;
}

// Refits what the detectors found on thinned borders, and lets GetMaxError measure the verdict.
void VerifyForm(FaceRecognition& state) {
  const CanonicForm given = *state._Form;
  if (const auto* cylinder = std::get_if<CylinderValues>(&given)) TestAndVerifyCylinder(state, *cylinder);
  if (const auto* cone = std::get_if<TruncatedCone>(&given)) TestAndVerifyCone(state, *cone);
  if (state._BestForm && (!IsNothing(given) || state._IsFillet)) SetBestForm(state, *state._Form);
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

double GetPlaneTolerance(const FaceRecognition& state, double noise) {
  // Beside an imposed flatness noise counts no further than corners are rounded.
  const double most = state._AlignIsSet ? kRounded * state._BoxDiagonal : VRKMathInfinite;
  const double tolerance = std::max(GetFlatness(state), std::min(kTolerancePerDeviation * noise, most));
  return state._TolOnVerticesIsSet ? std::max(tolerance, state._TolOnVertices) : tolerance;
}

bool DetectIsPlane(FaceRecognition& state) {
  if (!state._Form) return false;
  state._BoxDiagonal = GetBoxOfPoints(state._Points).GetDiagonal();
  const auto plane = FindMeanPlane(state._Points);
  if (!plane) return false;
  const PlaneValues form{plane->GetOrigin(), plane->GetNormal()};
  if (state._ForceDetection) {
    if (state._BestForm) SetBestForm(state, form);
    return true;
  }
  const double fewest = state._Points.size() > 10 ? 95 : 100,
               tolerance = GetPlaneTolerance(state, state._Noise);
  // Where triangles meet in one vertex all others may lie in a plane that holds none of the triangles.
  constexpr double kFewestTriangles = 50;  // percent
  if (MeasureForm(form, state._Points, tolerance).within < fewest ||
      MeasureForm(form, state._TriangleCenters, tolerance).within < kFewestTriangles)
    return false;
  state._Form = form;
  return true;
}

void ClearForms(FaceRecognition& state) {
  state._Form.emplace();
  state._BestForm.emplace();
  state._IsFillet = false;
  state._FittedPoints.clear();
}

void SetBestForm(FaceRecognition& state, const CanonicForm& form) {
  state._BestForm = form;
  state._BestFormError = GetError(state, form);
}

void Test_wrt_BestForm(FaceRecognition& state, const CanonicForm& candidate) {
  const bool isForced = state._ForceDetection && static_cast<int>(candidate.index()) == state._ForcedType;
  if (!state._BestForm || !isForced) return;
  const double error = GetError(state, candidate);
  if (!std::isfinite(error)) return;
  if (state._BestForm->index() == candidate.index() && state._BestFormError <= error) return;
  state._BestForm = candidate;
  state._BestFormError = error;
}

void TestAndVerifyCylinder(FaceRecognition& state, const CylinderValues& given) {
  if (!state._Form || state._FilteredPoints.empty()) return;
  const auto fit = FitCylinder(*state._FitPoints, given);
  if (!fit) return;
  Test_wrt_BestForm(state, *fit);
  Replace(state, given, *fit);
}

void TestAndVerifyCone(FaceRecognition& state, const TruncatedCone& given) {
  if (!state._Form || state._FilteredPoints.empty()) return;
  const double halfAngle =
      std::atan2(std::abs(given.radius2 - given.radius1), given.centre1.DistanceTo(given.centre2));
  const auto fit = FitCone(*state._FitPoints, {given.centre1, given.axis, halfAngle});
  const auto cone = fit ? Truncate(*fit, state._FilteredPoints) : std::nullopt;
  if (!cone) return;
  Test_wrt_BestForm(state, *cone);
  Replace(state, given, *cone);
}

void VRKPolyCanonicRecognizePolyFace::GetType(VRKPolyGeometricForm& oForm) {
  FaceRecognition& state = *_State;
  if (!state._Form) return;
  const bool isVerified = !state._FiltreAlignPts || state._FixedConstraintForm;
  if (!isVerified) VerifyForm(state);
  CanonicForm form = *state._Form;
  if (!isVerified && state._ForceDetection && state._BestForm) {
    form = *state._BestForm;
    if (!state._TolOnVerticesIsSet && !IsNearEnough(state, form, state._BestFormError)) form = {};
  }
  oForm = state._IsFillet ? MakeFilletRecord(state._FilletRadius, state._FilletSections, state._FilletClosed)
                          : MakeRecord(form);
  if (oForm.GetType() == VRKPolyGeometricForm::Untyped) oForm.SetFreeSurf();
}
