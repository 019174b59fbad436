/*
 * Detects spheres on a mesh face in two ways: from fillet sections that share centre and radius,
 * or from the centre of the fitted quadric. Either start is refined by FitSphere, offered to the
 * forced detection and then tested against the filtered vertices and the triangle centres before
 * Accept.
 */
#include "math/box.h"
#include "recognition/face_candidates.h"
#include "system/output.h"

namespace {

// All sections of a ball are great circles.
bool HaveSectionsOneCentre(const FaceRecognition& state) {
  VRKMathBox centres;
  double smallest = VRKMathInfinite, largest = 0;
  for (const auto& section : state._FilletSections) {
    centres.AddInside(section._Center);
    smallest = std::min(smallest, section._Radius);
    largest = std::max(largest, section._Radius);
  }
  // With a box diagonal of 200 and a fillet radius of 50, the centres must lie within 0.2 and the
  // radii differ by less than 0.5.
  const double spacing = 0.001 * state._BoxDiagonal, spread = state._FilletRadius / 100;
  // Refusing an empty list here also lets the caller read the first section.
  if (state._FilletSections.empty() || centres.GetDiagonal() >= spacing || largest - smallest >= spread)
    return false;
  VRKHVMOutput::GetOut() << " Fillet avec meme Rayon et meme centre " << spacing << "   " << spread << '\n';
  return true;
}

}  // namespace

bool DetectSphereBySections(FaceRecognition& state) {
  if (!state._FilletFound || !HaveSectionsOneCentre(state)) return false;
  const auto sphere =
      FitSphere(*state._FitPoints, {state._FilletSections.front()._Center, state._FilletRadius});
  if (!sphere) return false;
  Test_wrt_BestForm(state, *sphere);
  const double tolerance = sphere->radius / 100;
  const CandidateErrors ofVertices(*sphere, state._FilteredPoints),
      ofCentres(*sphere, state._FilteredCenters);
  const bool isNear = AreExact(state, ofVertices) || ofCentres.GetLargest() <= tolerance ||
                      (ofVertices.GetShare(tolerance) > 90 && ofCentres.GetShare(tolerance) > 90);
  return isNear && Accept(state, *sphere);
}

bool DetectIsSphere(FaceRecognition& state) {
  if (state._QuadricAxis.Norm() < kNoAxis) return false;
  SphereValues start{state._SphereCenterInit, 0};
  // Adds up to the mean distance from the start centre: 9, 10 and 11 give 10.
  for (const VRKMathPoint& p : state._Points)
    start.radius += start.centre.DistanceTo(p) / static_cast<double>(state._Points.size());
  const auto sphere = FitSphere(*state._FitPoints, start);
  if (!sphere) return false;
  // Stands before the radius limit, so a forced detection can still keep a larger sphere as its
  // best candidate.
  Test_wrt_BestForm(state, *sphere);
  if (sphere->radius > GetMaxRadius(state)) return false;

  const double tolerance = GetVertexTolerance(state, sphere->radius);
  const double ofMiddles = 2 * GetCentreTolerance(state, state._TolCheck);
  const double largestError = state._FiltreAlignPts ? ofMiddles : std::max(ofMiddles, ScaleLimit(state, 0.1));
  const CandidateErrors ofVertices(*sphere, state._FilteredPoints),
      ofCentres(*sphere, state._FilteredCenters);
  const double vertexShare = ofVertices.GetShare(tolerance);
  // Exact vertices suffice alone. A vertex share of just 90 fails the second test and passes only
  // if more than 90 of the centres are near, too.
  const bool isNear = AreExact(state, ofVertices) ||
                      (vertexShare > 90 && ofCentres.GetLargest() < largestError) ||
                      (vertexShare >= 90 && ofCentres.GetShare(tolerance) > 90);
  return isNear && Accept(state, *sphere);
}
