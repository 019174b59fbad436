#include "VRKPolySegm_Utilities.h"
#include "kernels/algebraic_sphere.h"
#include "kernels/algebraic_torus.h"
#include "kernels/folded_angle.h"
#include "kernels/form_judge.h"
#include "kernels/torus_start.h"
#include "recognition/face_candidates.h"

bool IsTorusOfFace(const FaceRecognition& state, const TorusValues& torus, double tolerance) {
  const CandidateErrors ofVertices(torus, state._FilteredPoints);
  return AreExact(state, ofVertices) ||
         (ofVertices.GetShare(tolerance) > 90 && CandidateErrors(torus, state._FilteredCenters).GetLargest() <
                                                     2 * GetCentreTolerance(state, state._TolCheck));
}

namespace {

// A torus of hardly any ring consists of two spheres that far apart: noisy points of a ball lie nearer to one
// or the other than to the ball itself. So the ring counts from the noise of the vertices on. And where a
// ball lies much nearer than the torus, the fit has stopped on its way to that ball.
bool IsSphere(const FaceRecognition& state, const TorusValues& torus) {
  const double smallestRing = std::max(0.001 * torus.minor, GetVertexTolerance(state, torus.minor));
  if (Is<SphereValues>(GetTrueForm(torus, {.smallestRing = smallestRing}))) return true;
  const auto ball = FitAlgebraicSphere(state._FilteredPoints);
  return ball && !IsAsNear(torus, *ball, state._FilteredPoints, kRounded * state._BoxDiagonal);
}

}  // namespace

std::optional<TorusValues> FitTorusOfFace(FaceRecognition& state, const TorusValues& start) {
  const auto torus = FitTorus(*state._FitPoints, start, kIterationsOfFace);
  if (!torus || IsSphere(state, *torus)) return std::nullopt;
  // A ring so much wider than the face does not bend there: a cylinder. Fits that go farther end on the waist
  // of a huge tube, which takes the place of tori with the pipe's own radius.
  constexpr double kStraight = 500;
  if (std::max(torus->minor, torus->major) > kStraight * state._BoxDiagonal) return std::nullopt;
  Test_wrt_BestForm(state, *torus);
  if (std::max(torus->minor, torus->major) > GetMaxRadius(state)) return std::nullopt;
  return torus;
}

namespace {

using Section = FaceRecognition::Section;

// The circle through the centres of the sections.
std::optional<InitialCircle> FindSpine(const FaceRecognition& state) {
  std::vector<VRKMathPoint> centres;
  for (const Section& section : state._FilletSections) centres.push_back(section._Center);
  InitialCircle spine;
  auto& [radius, centre, axis, error] = spine;
  if (VRKPolySegm_Utilities::DetectCircle(centres, false, radius, centre, axis, error) &&
      error <= radius / 10)
    return spine;
  if (state._TolOnVerticesIsSet &&
      VRKPolySegm_Utilities::DetectBestCircle(centres, radius, centre, axis, error))
    return spine;
  return state._ForceDetection ? FoundCircle(centres) : std::nullopt;
}

// The section radius that suits the whole face best.
TorusValues MakeTubeRoundSpine(const FaceRecognition& state, const InitialCircle& spine) {
  TorusValues best{spine.centre, spine.axis, 0, spine.radius};
  double smallestError = VRKMathInfinite;
  for (const Section& section : state._FilletSections) {
    const TorusValues torus{spine.centre, spine.axis, section._Radius, spine.radius};
    const double error = CandidateErrors(torus, state._FilteredPoints).GetLargest();
    if (error >= smallestError) continue;
    smallestError = error;
    best = torus;
  }
  return best;
}

}  // namespace

bool DetectTorusBySections(FaceRecognition& state) {
  if (state._FilletSections.size() <= 2) return false;
  const auto isFound = [&](const std::optional<TorusValues>& torus) {
    return torus && HasRadiusOfSections(state, torus->minor) &&
           IsTorusOfFace(state, *torus, state._TolCheck) && Accept(state, *torus);
  };
  if (const auto spine = FindSpine(state)) {
    const TorusValues start = MakeTubeRoundSpine(state, *spine);
    const auto torus = FitTorusOfFace(state, start);
    if (isFound(torus)) return true;
    // On rough meshes the fit may run away from the ring; the start is then the nearest form.
    constexpr double kWidestRing = 1000;  // beside the face; beyond, the sections are those of straight pipes
    if (!torus && start.major > start.minor && start.major < kWidestRing * state._BoxDiagonal)
      Test_wrt_BestForm(state, start);
  }
  if (!state._FilletFound) return false;
  return std::ranges::any_of(GetDistinctCircles(state), [&](const InitialCircle& circle) {
    return isFound(FitTorusOfFace(state, {circle.centre, circle.axis, state._FilletRadius, circle.radius}));
  });
}

namespace {

void TryAxis(NearestFit& nearest, FaceRecognition& state, const VRKMathPoint& point,
             const VRKMathVector& axis) {
  if (nearest.IsDone()) return;
  nearest.CountTrial();
  const auto start = StartTorusFromProfile(state._FilteredPoints, point, axis);
  const auto torus = start ? FitTorusOfFace(state, *start) : std::nullopt;
  if (torus && IsTorusOfFace(state, *torus, GetVertexTolerance(state, torus->minor))) nearest.Offer(*torus);
}

// The planes of two sections across a tube meet in the axis of its ring.
void TryPlanesOf(NearestFit& nearest, FaceRecognition& state, const InitialCircle& a,
                 const InitialCircle& b) {
  const VRKMathVector axis = Cross(a.axis, b.axis).Normalized(), toAxis = Cross(axis, a.axis);
  const double distance = Dot(b.centre - a.centre, b.axis) / Dot(toAxis, b.axis);
  TryAxis(nearest, state, a.centre + distance * toAxis, axis);
}

// Each circle with the first later one that may be another section of the same tube.
void TrySections(NearestFit& nearest, FaceRecognition& state) {
  constexpr double kParallel = 5;  // degrees
  const std::vector<InitialCircle> circles = state._InitCircles;
  for (auto a = circles.begin(); a != circles.end() && !nearest.IsDone(); ++a) {
    const double tolerance = std::max(a->radius / 100, 2 * state._TolCheck);
    const auto b = std::find_if(a + 1, circles.end(), [&](const InitialCircle& other) {
      return std::abs(other.radius - a->radius) < tolerance && FoldedAngle(other.axis, a->axis) >= kParallel;
    });
    if (b != circles.end()) TryPlanesOf(nearest, state, *a, *b);
  }
}

}  // namespace

bool DetectIsTorus(FaceRecognition& state) {
  NearestFit nearest(state);
  for (const InitialCircle& circle : state._InitCircles) TryAxis(nearest, state, circle.centre, circle.axis);
  if (state._QuadricAxis.Norm() >= kNoAxis) TryAxis(nearest, state, state._QuadricCenter, state._QuadricAxis);
  TrySections(nearest, state);
  return nearest.Accept();
}

// Where no circle shows the axis, as on ragged pieces and rounds of two strips, exact corners still do.
bool DetectExactTorus(FaceRecognition& state) {
  const auto axis = FindTorusAxis(*state._FitPoints);
  const auto start =
      axis ? StartTorusFromProfile(state._FilteredPoints, axis->centre, axis->direction) : std::nullopt;
  const auto nearest = start ? FitTorus(*state._FitPoints, *start, kIterationsOfFace) : std::nullopt;
  if (!nearest || !AreExact(state, CandidateErrors(*nearest, state._FilteredPoints)) ||
      !IsShown(*nearest, state._FilteredPoints, kRounded * state._BoxDiagonal))
    return false;
  const auto torus = FitTorusOfFace(state, *nearest);
  return torus && Accept(state, *torus);
}
