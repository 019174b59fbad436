#include "kernels/axis_across.h"
#include "kernels/form_judge.h"
#include "kernels/normal_errors.h"
#include "recognition/face_candidates.h"
#include "system/output.h"

namespace {

using Recogniser = VRKPolyCanonicRecognizePolyFace;
using Switches = Recogniser::Switches;

Switches GetSwitches(const FaceRecognition& state) {
  constexpr std::size_t kFewestPoints = 6, kFewestTriangles = 4;
  Switches on = state._DetectOption;
  if (state._FilteredPoints.size() < kFewestPoints || state._FilteredCenters.size() < kFewestTriangles)
    on = {true};  // Plane
  if (state._ForceDetection)
    for (int kind = 1; kind <= std::ssize(on); ++kind) on[kind - 1] = kind == state._ForcedType;
  return on;
}

// At least the tolerance of the plane test, which on a long narrow face is too wide for other forms; circles
// of the borders may widen that of the cylinders.
void SetTolerances(FaceRecognition& state) {
  const double least = std::min(GetFlatness(state), ScaleLimit(state, 0.05));
  state._TolCheck = std::max(state._TolCheck, least);
  state._TolInit = state._TolCylinder = 0;
  if (!AdvancedInitsOnMesh(state) && state._Holes.empty())
    VRKHVMOutput::GetOut() << " WARNING IN ComputeInitsOnMesh : No Init \n";
  if (state._Borders.size() > 1) state._TolCylinder = state._TolInit;
  if (state._SagIsSet) state._TolInit = state._TolCylinder = state._TolCheck = state._TolSag;
  if (state._TolOnVerticesIsSet) state._TolInit = state._TolCylinder = state._TolCheck = state._TolOnVertices;
}

struct Detector {
  Recogniser::Switch form;
  bool (*detect)(FaceRecognition&);
  bool (*check)(FaceRecognition&);
};

// The simpler forms first.
std::vector<Detector> GetDetectors(const FaceRecognition& state) {
  std::vector<Detector> detectors{{Recogniser::Cylinder, DetectIsCylinderWithInit, CheckCylinderResult},
                                  {Recogniser::Cylinder, DetectIsCylinder, CheckCylinderResult},
                                  {Recogniser::Cone, DetectCylOrConeByTwoCircles, CheckConeResult}};
  if (state._UseInitSolution) detectors.push_back({Recogniser::Cone, DetectIsConeWithInit, CheckConeResult});
  detectors.push_back({Recogniser::Cone, DetectIsCone, CheckConeResult});
  detectors.push_back({Recogniser::Sphere, DetectIsSphere, CheckSphereResult});
  detectors.push_back({Recogniser::Torus, DetectTorusByThreeCircles, CheckTorusResult});
  detectors.push_back({Recogniser::Torus, DetectIsTorus, CheckTorusResult});
  if (state._FiltreAlignPts) detectors.push_back({Recogniser::Torus, QuickDetectTorus, CheckTorusResult});
  detectors.push_back({Recogniser::Torus, DetectExactTorus, CheckTorusResult});
  return detectors;
}

// Two nearly equal radii make a cylinder of a cone, unless a cone is forced.
void StraightenCone(FaceRecognition& state) {
  if (state._ForceDetection) return;
  const double leastTaper = std::min(GetLargestRadius(*state._Form) / 100, ScaleLimit(state, 0.01));
  state._Form = GetTrueForm(*state._Form, {.smallestRing = 0, .leastTaper = leastTaper});
}

// Coarse and noisy faces pass the tests of several forms. A later one, which is less simple, takes the place
// of the first only when it lies much nearer to the vertices, and not much farther from the triangles: a ball
// passes exactly through two rings of vertices, or through a ring and a tip, wherever the surface runs
// between them. A better fit of the same kind always does. (form_judge.h would ask for the noise, which is
// not known of a single face.)
class NearestForm {
 public:
  explicit NearestForm(FaceRecognition& state) : m_State(state) {}

  void Try(const Detector& detector) {
    if (!detector.detect(m_State) || !detector.check(m_State)) return;
    StraightenCone(m_State);
    const Candidate candidate{*m_State._Form, GetLargestDistance(*m_State._Form, m_State._FilteredPoints),
                              GetLargestDistance(*m_State._Form, m_State._FilteredCenters)};
    if (!IsFound() || IsNearer(candidate)) m_Nearest = candidate;
    m_State._Form.emplace();
  }
  bool IsFound() const { return !IsNothing(m_Nearest.form); }
  // The sag of triangles that are coarse along a narrow round is larger than the round itself: within it the
  // corners lie on balls and rings of many metres.
  bool IsSure() const {
    constexpr double kMostOfWidth = 0.2;
    return IsFound() && (m_State._SagIsSet || m_State._TolOnVerticesIsSet ||
                         m_Nearest.error <= kMostOfWidth * m_State._Width);
  }
  bool IsExact() const { return IsExact(m_Nearest); }
  void Publish() const {
    if (IsFound()) m_State._Form = m_Nearest.form;
  }

 private:
  struct Candidate {
    CanonicForm form;
    double error = VRKMathInfinite, ofCentres = VRKMathInfinite;  // largest distances
  };

  bool IsExact(const Candidate& candidate) const { return candidate.error < kRounded * m_State._BoxDiagonal; }

  bool IsNearer(const Candidate& candidate) const {
    constexpr double kMuchNearer = 0.5, kMuchFarther = 2;
    if (candidate.form.index() == m_Nearest.form.index()) return candidate.error < m_Nearest.error;
    // The rim of a scanned dent lies on the faces beside, where a torus of hardly any ring comes nearer.
    const auto* torus = std::get_if<TorusValues>(&candidate.form);
    if (torus && !torus->HasRing() && Is<SphereValues>(m_Nearest.form) && !IsExact(candidate)) return false;
    return IsConeBesidePipe(candidate) ||
           (candidate.error < kMuchNearer * m_Nearest.error &&
            candidate.ofCentres <= kMuchFarther * m_Nearest.ofCentres + m_Nearest.error);
  }

  // Some corners of a scanned taper lie on the faces beside, as far from its cone as from a pipe. A tolerance
  // that the caller has set tells that the pipe misses some.
  bool IsConeBesidePipe(const Candidate& candidate) const {
    constexpr double kClearly = 0.9, kOfSmoothErrors = 0.4;  // of the pipe's mean square
    if (!Is<TruncatedCone>(candidate.form) || !m_State._TolOnVerticesIsSet ||
        m_Nearest.error <= m_State._TolOnVertices)
      return false;
    return GetMeanSquare(candidate.form, m_State._FilteredPoints) <
           (HasIndependentErrors(m_State, candidate.form) ? kClearly : kOfSmoothErrors) *
               GetMeanSquare(m_Nearest.form, m_State._FilteredPoints);
  }

  FaceRecognition& m_State;
  Candidate m_Nearest;
};

// Sections across the face cost most, and cones and spheres pass for fillets: the last resort.
void DetectBySections(FaceRecognition& state, const Switches& on) {
  const bool serveForcedForm =
      state._ForceDetection &&
      (on[Recogniser::Torus] || (on[Recogniser::Cylinder] && !state._TolOnVerticesIsSet));
  if (!on[Recogniser::Fillet] && !serveForcedForm) return;
  if (!InitFillet(state)) return;
  if (on[Recogniser::Cylinder] && DetectCylinderBySections(state) && CheckCylinderResult(state)) return;
  if (on[Recogniser::Torus] && DetectTorusBySections(state) && CheckTorusResult(state)) return;
  if (!on[Recogniser::Fillet] || !state._FilletFound) return;
  const bool isAlone = std::count(on.begin(), on.end(), true) == 1;
  state._IsFillet = isAlone || !DetectSphereBySections(state);
}

bool IsExact(const FaceRecognition& state, const CanonicForm& form) {
  return state._Points.size() >= kEnoughVertices &&
         MeasureForm(form, state._Points, 0).largest < kRounded * state._BoxDiagonal;
}

// A long narrow round and the rim of a thin disc are flat within any share of their extent, but their corners
// lie exactly on a cylinder. Rounded corners of a plane lie on many wide ones, too.
void PreferExactCylinder(FaceRecognition& state) {
  if (IsExact(state, *state._Form)) return;
  const auto cylinder = FitCircleAlong(*state._FitPoints, FindAxisAcross(state._TriangleNormals));
  const bool isTooLarge = cylinder && state._MaxRadiusIsSet && cylinder->radius > state._MaxRadius;
  if (cylinder && !isTooLarge && IsExact(state, *cylinder) &&
      !IsPlaneAsNear(*cylinder, state._Points, kRounded * state._BoxDiagonal))
    state._Form = *cylinder;
}

// Within its noise a wall lies on wide cylinders and tori, too: then it is a plane. Few corners do not tell
// their noise, as a cone passes through any six: they must lie near the plane by themselves.
void PreferPlane(FaceRecognition& state) {
  constexpr double kNearPlane = 3;  // times its tolerance
  const double tolerance = GetPlaneTolerance(state, state._Noise);
  if (IsNothing(*state._Form) || IsExact(state, *state._Form) ||
      !IsPlaneAsNear(*state._Form, state._Points, tolerance / kTolerancePerDeviation))
    return;
  const auto mean = FindMeanPlane(state._Points);
  if (!mean) return;
  const PlaneValues plane{mean->GetOrigin(), mean->GetNormal()};
  if (state._Points.size() >= kEnoughVertices ||
      GetLargestDistance(plane, state._Points) <= kNearPlane * tolerance)
    state._Form = plane;
}

void RefuseBeyondTolerance(FaceRecognition& state) {
  const bool isPlane = Is<PlaneValues>(*state._Form);
  const bool isImposed = isPlane ? state._AlignIsSet : state._SagIsSet || state._TolOnVerticesIsSet;
  if (!isImposed || state._ForceDetection) return;
  const double tolerance = isPlane ? GetPlaneTolerance(state, state._Noise) : state._TolCheck;
  if (!HoldsTolerance(*state._Form, state._Points, tolerance)) state._Form.emplace();
}

// Of all forms but planes that show at once.
void DetectCurvedForms(FaceRecognition& state, const Switches& on) {
  if (!ComputeQuadric(state)) VRKHVMOutput::GetOut() << " ERROR IN ComputeQuadric \n";
  SetTolerances(state);
  NearestForm nearest(state);
  for (const Detector& detector : GetDetectors(state)) {
    if (on[detector.form]) nearest.Try(detector);
    if (nearest.IsExact()) break;
  }
  if (on[Recogniser::Plane] && !nearest.IsFound() && DetectPlaneWithRims(state)) return;
  if (!nearest.IsSure()) DetectBySections(state, on);
  if (state._IsFillet || !IsNothing(*state._Form)) return;
  nearest.Publish();
  if (on[Recogniser::Plane]) PreferPlane(state);
}

}  // namespace

void DetectForms(FaceRecognition& state) {
  ClearForms(state);
  state._FixedConstraintForm = false;
  const Switches on = GetSwitches(state);
  if (on[Recogniser::Plane] && DetectIsPlane(state)) {
    if (on[Recogniser::Cylinder]) PreferExactCylinder(state);
    return;
  }
  if (!FindMeanPlane(state._Points)) return;  // no surface passes through points on one line alone
  DetectCurvedForms(state, on);
  RefuseBeyondTolerance(state);
}
