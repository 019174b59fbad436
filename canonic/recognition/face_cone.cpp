#include "kernels/oriented_fits.h"
#include "recognition/face_candidates.h"

namespace {

struct Tolerances {
  double vertices, centres;
};

Tolerances GetTolerances(const FaceRecognition& state, double radius) {
  const double noise = GetNoise(state, radius);
  if (state._FiltreAlignPts)
    return {std::max(state._TolCheck / 2, noise),
            GetCentreTolerance(state, std::max(state._TolCheck, noise))};
  const double tolerance = std::max(std::min(state._TolCheck, GetLargestVertexTolerance(state)), noise);
  return {tolerance, GetCentreTolerance(state, tolerance)};
}

// A fitted cone between the ends of the face, with what its tests ask for.
struct FittedCone {
  TruncatedCone cone;
  CandidateErrors ofVertices;
  bool isSure = false;  // the triangles need not be asked
};

// None when the fit is no cone of the face. A fit depends on its start's axis alone, not on apex and angle.
std::optional<FittedCone> Fit(FaceRecognition& state, const VRKMathPoint& point, const VRKMathVector& axis,
                              double largestAngle) {
  const auto fit = FitCone(*state._FitPoints, {point, axis, 0}, kIterationsOfFace);
  if (!fit || std::abs(std::remainder(fit->halfAngle, VRKPI)) * VRKRadianToDegree > largestAngle)
    return std::nullopt;
  const auto cone = Truncate(*fit, state._Points);
  if (!cone) return std::nullopt;
  Test_wrt_BestForm(state, *cone);
  if (cone->radius1 > GetMaxRadius(state)) return std::nullopt;
  FittedCone fitted{*cone, CandidateErrors(*cone, state._FilteredPoints)};
  fitted.isSure = AreExact(state, fitted.ofVertices);
  if (fitted.isSure || !state._FiltreAlignPts) return fitted;
  if (fitted.ofVertices.GetLargest() > cone->radius1 / 2) return std::nullopt;
  fitted.isSure = TestOnNormalsIsOK(state, cone->axis) &&
                  fitted.ofVertices.GetShare(std::min(cone->radius1 / 100, ScaleLimit(state, 0.1))) > 90;
  return fitted;
}

// Of many vertices some are off by more than three times the noise. Where it is known, those that are farther
// away belong to a rim, on the faces beside.
bool IsNearVertices(const FaceRecognition& state, const FittedCone& fitted, double tolerance) {
  const bool mayMissMore =
      state._FiltreAlignPts || (state._TolOnVerticesIsSet && HasIndependentErrors(state, fitted.cone));
  return fitted.ofVertices.GetShare(tolerance) > (mayMissMore ? 90 : 99);
}

bool IsConeOfFace(const FaceRecognition& state, const FittedCone& fitted) {
  const Tolerances tolerance = GetTolerances(state, fitted.cone.radius1);
  return fitted.isSure ||
         (IsNearVertices(state, fitted, tolerance.vertices) &&
          CandidateErrors(fitted.cone, state._FilteredCenters).GetShare(tolerance.centres) > 90);
}

}  // namespace

// Starts from the axis of the quadric, which a short piece hardly shows, and from that of the normals.
bool DetectIsCone(FaceRecognition& state) {
  constexpr double kWidest = 75;  // degrees, half-angle
  if (state._QuadricAxis.Norm() < kNoAxis) return false;
  std::vector<ConeValues> starts{{state._QuadricCenter, state._QuadricAxis}};
  if (const auto cone = ApproximatePatchByCone(state._TriangleCenters, state._TriangleNormals))
    starts.push_back(*cone);
  std::optional<FittedCone> nearest;  // to the vertices
  for (const ConeValues& start : starts) {
    const auto fitted = Fit(state, start.apex, start.axis, kWidest);
    if (fitted && IsConeOfFace(state, *fitted) &&
        (!nearest || fitted->ofVertices.GetLargest() < nearest->ofVertices.GetLargest()))
      nearest = fitted;
  }
  return nearest && Accept(state, nearest->cone);
}

namespace {

bool AcceptConsensus(FaceRecognition& state, const std::vector<TruncatedCone>& candidates) {
  if (candidates.empty()) return false;
  const double tolerance = GetTolerances(state, candidates.front().radius1).centres;
  const TruncatedCone* cone = FindSpokesman(state, candidates, state._InitCircles.size(), tolerance);
  if (!cone) return false;
  const CandidateErrors errors(*cone, state._FilteredCenters);
  const double share = errors.GetShare(tolerance);
  const bool isNear =
      state._FiltreAlignPts ? share > 90 && errors.GetLargest() <= cone->radius1 / 2 : share > 50;
  return isNear && Accept(state, *cone);
}

}  // namespace

bool DetectIsConeWithInit(FaceRecognition& state) {
  std::vector<TruncatedCone> candidates;
  std::optional<FittedCone> nearest;  // to the vertices, of those that are near to all triangles
  for (const InitialCircle& circle : GetDistinctCircles(state)) {
    const auto fitted = Fit(state, circle.centre, circle.axis, 90);
    if (!fitted) continue;
    if (AreExact(state, fitted->ofVertices)) return Accept(state, fitted->cone);
    if (fitted->isSure) return Accept(state, nearest ? nearest->cone : fitted->cone);
    const Tolerances tolerance = GetTolerances(state, fitted->cone.radius1);
    const double largestVertexError =
        state._FiltreAlignPts ? tolerance.vertices : GetLargestVertexTolerance(state);
    const double largestCentreError = 2 * (state._TolInit > 0 ? state._TolInit : tolerance.centres);
    const double vertexShare = fitted->ofVertices.GetShare(tolerance.vertices);
    if (vertexShare <= 90) continue;
    const CandidateErrors ofCentres(fitted->cone, state._FilteredCenters);
    if (fitted->ofVertices.GetLargest() <= largestVertexError &&
        ofCentres.GetLargest() < largestCentreError &&
        (!nearest || fitted->ofVertices.GetLargest() < nearest->ofVertices.GetLargest()))
      nearest = fitted;
    const double centreShare = ofCentres.GetShare(tolerance.centres);
    if (IsNearVertices(state, *fitted, tolerance.vertices) && centreShare > 90)
      return Accept(state, nearest ? nearest->cone : fitted->cone);
    candidates.push_back(fitted->cone);
  }
  if (AcceptConsensus(state, candidates)) return true;
  return nearest && Accept(state, nearest->cone);
}
