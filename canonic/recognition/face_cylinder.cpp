/*
 * Looks for the cylinder of a face from three kinds of starts: the sections of a round, the
 * circles in _InitCircles, and the axis of the quadric. Each start is refined by Fit, then judged
 * by the distances of the vertices and of the middles of triangles; only Accept sets the result.
 * Starts and fits also go to Test_wrt_BestForm before they are judged, so a function that returns
 * false may still have changed the best form. Sections and circles must have been found before the
 * functions that use them run.
 */
#include "kernels/folded_angle.h"
#include "recognition/face_candidates.h"

namespace {

constexpr double kLargestTurn = 60;  // degrees, from the axis that starts a fit to the fitted one

std::optional<CylinderValues> Fit(FaceRecognition& state, const CylinderValues& start) {
  const auto cylinder = FitCylinder(*state._FitPoints, start, kIterationsOfFace);
  if (cylinder) Test_wrt_BestForm(state, *cylinder);
  return cylinder;
}

// A _TolCylinder of zero or less counts as not set.
double GetTolerance(const FaceRecognition& state) {
  return state._TolCylinder > 0 ? state._TolCylinder : state._TolCheck;
}

// So near to all kept vertices that the triangles need not be asked.
bool FollowsVertices(const FaceRecognition& state, const CylinderValues& cylinder,
                     const CandidateErrors& ofVertices) {
  // Where ScaleLimit gives 0.1, a cylinder of radius 5 must have all kept vertices within 0.05,
  // and one of radius 10 or more within 0.1.
  return state._FiltreAlignPts &&
         ofVertices.GetLargest() <= std::min(cylinder.radius / 100, ScaleLimit(state, 0.1));
}

bool AcceptConsensus(FaceRecognition& state, const std::vector<CylinderValues>& candidates) {
  const double tolerance = GetTolerance(state);
  // The candidates alone are the voters; circles whose fits were dropped do not count. Of ten
  // candidates all must agree on the radius, since nine are not more than 90 percent; of eleven,
  // ten will do.
  const CylinderValues* chosen = FindSpokesman(state, candidates, candidates.size(), tolerance);
  if (!chosen) return false;
  // No vertex and no middle of a triangle may be farther off than this. With all vertices kept, a
  // cylinder of radius 30 that is not wide for its face may miss by 3, much more than the
  // tolerance, as half of the vertices must still keep to that.
  const double limit = state._FiltreAlignPts || chosen->radius > ScaleByDiagonal(state, 100)
                           ? 2 * tolerance
                           : std::max(chosen->radius / 10, ScaleLimit(state, 0.1));
  const CandidateErrors ofVertices(*chosen, state._FilteredPoints),
      ofCentres(*chosen, state._FilteredCenters);
  if (ofVertices.GetShare(tolerance) < 50 || ofVertices.GetLargest() > limit ||
      ofCentres.GetLargest() > limit)
    return false;
  const auto nbAcross =
      std::count_if(state._TriangleNormals.begin(), state._TriangleNormals.end(),
                    [&](const VRKMathVector& n) { return FoldedAngle(n, chosen->axis) >= 45; });
  // Vertices close to a cylinder do not tell its wall from a narrow flat rim across the axis, but
  // normals do. Of 100 triangles at least 50 must face sideways, by 45 degrees or more from the
  // axis.
  if (ofVertices.GetLargest() <= tolerance && 2 * nbAcross < std::ssize(state._TriangleNormals)) return false;
  return Accept(state, *chosen);
}

}  // namespace

bool DetectCylinderBySections(FaceRecognition& state) {
  if (state._FilletSections.empty()) return false;
  const auto getCylinder = [](const FaceRecognition::Section& s) {
    return CylinderValues{s._Center, s._Axis.Normalized(), s._Radius};
  };
  // Each section is offered as it stands, but only the first one starts the fit, with the radius
  // found for the whole round.
  for (const auto& section : state._FilletSections) Test_wrt_BestForm(state, getCylinder(section));
  CylinderValues start = getCylinder(state._FilletSections.front());
  start.radius = state._FilletRadius;
  const auto cylinder = Fit(state, start);
  if (!cylinder || cylinder->radius > GetMaxRadius(state) || !HasRadiusOfSections(state, cylinder->radius))
    return false;
  const CandidateErrors ofVertices(*cylinder, state._FilteredPoints);
  const bool isNear = AreExact(state, ofVertices) || FollowsVertices(state, *cylinder, ofVertices) ||
                      (ofVertices.GetShare(state._TolCheck) >= 90 &&
                       CandidateErrors(*cylinder, state._FilteredCenters).GetShare(state._TolCheck) > 90);
  return isNear && Accept(state, *cylinder);
}

bool DetectIsCylinderWithInit(FaceRecognition& state) {
  std::vector<CylinderValues> candidates;
  for (const InitialCircle& circle : GetDistinctCircles(state)) {
    const CylinderValues start{circle.centre, circle.axis, circle.radius};
    Test_wrt_BestForm(state, start);
    const auto cylinder = Fit(state, start);
    if (!cylinder) continue;
    // Too wide a fit ends the search and gives up the candidates so far, whereas a failed or
    // turned fit only skips its circle. The order of the circles therefore matters.
    if (cylinder->radius > GetMaxRadius(state)) return false;
    if (FoldedAngle(cylinder->axis, circle.axis) > kLargestTurn) continue;

    double tolerance = GetTolerance(state);
    if (cylinder->radius > ScaleByDiagonal(state, 200))
      tolerance = std::min(tolerance, GetLargestVertexTolerance(state));
    const CandidateErrors ofVertices(*cylinder, state._FilteredPoints);
    if (AreExact(state, ofVertices) || FollowsVertices(state, *cylinder, ofVertices))
      return Accept(state, *cylinder);
    const double vertexShare = ofVertices.GetShare(tolerance);
    const double centreShare =
        CandidateErrors(*cylinder, state._FilteredCenters).GetShare(GetCentreTolerance(state, tolerance));
    if (vertexShare >= 90 && centreShare > 90) return Accept(state, *cylinder);
    // Not convincing alone, but good enough to vote. Shares of 95 percent of the vertices and 20
    // of the middles get in, as do 60 and 30; 60 and 20 do not.
    if (vertexShare >= 90 || centreShare >= 25) candidates.push_back(*cylinder);
  }
  return AcceptConsensus(state, candidates);
}

namespace {

// Round the quadric's axis, half way along the face.
CylinderValues StartOnQuadric(const FaceRecognition& state) {
  CylinderValues start{state._QuadricCenter, state._QuadricAxis, 0};
  double low = VRKMathInfinite, high = -VRKMathInfinite;
  for (const VRKMathPoint& p : state._Points) {
    const VRKMathVector fromCentre = p - state._QuadricCenter;
    // Adds up the mean distance from the axis: distances of 4, 5 and 6 give 4/3 + 5/3 + 2 = 5. The
    // cross product is a distance only because the axis has length one.
    start.radius += Cross(start.axis, fromCentre).Norm() / static_cast<double>(state._Points.size());
    low = std::min(low, Dot(fromCentre, start.axis));
    high = std::max(high, Dot(fromCentre, start.axis));
  }
  // A shift along the axis leaves the radius right. Heights from -1 to 5 move the point by 2.
  start.point += (low + high) / 2 * start.axis;
  return start;
}

// With an imposed tolerance a face may be a short strip of a digitised cylinder: a ball that rolls along it
// then tells its radius. Only for the best form of a forced detection.
void OfferRollingBall(FaceRecognition& state, const VRKMathPoint& middle) {
  // Needs a best form that is a cylinder already, so the fits must have been offered before.
  if (!state._BestForm || !Is<CylinderValues>(*state._BestForm)) return;
  const auto ball = FoundSphereForDigit(state);
  if (!ball || !(ball->radius < GetMaxRadius(state))) return;
  const auto nearest = std::min_element(state._Points.begin(), state._Points.end(),
                                        [&](const VRKMathPoint& p, const VRKMathPoint& q) {
                                          return p.SquareDistanceTo(middle) < q.SquareDistanceTo(middle);
                                        });
  // The new axis stands square to that of the best form and to the line from the ball to the
  // vertex nearest the middle. Where these two are parallel there is no such direction, and
  // nothing is offered.
  const VRKMathVector direction = Cross(*nearest - ball->centre, GetAxis(*state._BestForm)).Normalized();
  if (direction != VRKMathVector{})
    Test_wrt_BestForm(state, CylinderValues{ball->centre, direction, ball->radius});
}

// Vertices on the cylinder say more than the axis from which the fit started.
bool IsCylinderOfFace(const FaceRecognition& state, const CylinderValues& cylinder,
                      const VRKMathVector& startAxis) {
  if (cylinder.radius > GetMaxRadius(state)) return false;
  const CandidateErrors ofVertices(cylinder, state._FilteredPoints);
  if (AreExact(state, ofVertices)) return true;
  if (FoldedAngle(cylinder.axis, startAxis) > kLargestTurn) return false;
  const double nearVertex = GetLargestVertexTolerance(state);
  const CandidateErrors ofCentres(cylinder, state._FilteredCenters);
  const double nearCentre = GetCentreTolerance(state, GetTolerance(state));
  const bool isNearAll = ofCentres.GetLargest() <= nearCentre;
  const bool isNearMost = ofCentres.GetShare(nearCentre) > 90;
  // One group may have strays only where the other has none: all vertices near with more than 90
  // percent of the middles, or all middles near with half of the vertices.
  return FollowsVertices(state, cylinder, ofVertices) ||
         (ofVertices.GetLargest() <= nearVertex && isNearMost) ||
         (ofVertices.GetShare(nearVertex) >= 50 && isNearAll);
}

bool DetectFrom(FaceRecognition& state, const CylinderValues& start) {
  const auto cylinder = Fit(state, start);
  return cylinder && IsCylinderOfFace(state, *cylinder, start.axis) && Accept(state, *cylinder);
}

// The quadric of a shallow strip may bend the other way.
bool DetectAcrossQuadric(FaceRecognition& state) {
  VRKMathVector sum;
  for (const VRKMathVector& normal : state._TriangleNormals) sum += normal;
  // Square to the quadric's axis and to the mean normal, thus turned by 90 degrees within the
  // strip: an axis along x and normals about z give one along y. If the normals cancel out or run
  // along the quadric's axis, there is no start.
  const VRKMathVector axis = Cross(state._QuadricAxis, sum.Normalized()).Normalized();
  const auto start = axis == VRKMathVector{} ? std::nullopt : FitCircleAlong(*state._FitPoints, axis);
  return start && DetectFrom(state, *start);
}

}  // namespace

bool DetectIsCylinder(FaceRecognition& state) {
  if (state._QuadricAxis.Norm() < kNoAxis) return false;
  const CylinderValues start = StartOnQuadric(state);
  if (DetectFrom(state, start) || DetectAcrossQuadric(state)) return true;
  // The ball only competes for the best form; it is not accepted as the result, so the answer
  // stays false.
  if (state._TolOnVerticesIsSet) OfferRollingBall(state, start.point);
  return false;
}
