#include "recognition/face_candidates.h"

bool DetectIsSphere(FaceRecognition& state) {
  if (state._QuadricAxis.Norm() < kNoAxis) return false;
  SphereValues start{state._SphereCenterInit, 0};
  for (const VRKMathPoint& p : state._Points)
    start.radius += start.centre.DistanceTo(p) / static_cast<double>(state._Points.size());
  const auto sphere = FitSphere(*state._FitPoints, start);
  if (!sphere) return false;
  Offer(state, *sphere);
  if (sphere->radius > state._MaxRadius) return false;

  const double tolerance = GetVertexTolerance(state, sphere->radius);
  const double largestError =
      state._FiltreAlignPts ? 2 * state._TolCheck : std::max(2 * state._TolCheck, 0.1);
  const CandidateErrors ofCentres(*sphere, state._FilteredCenters);
  const double vertexShare = CandidateErrors(*sphere, state._FilteredPoints).GetShare(tolerance);
  const bool isNear = (vertexShare > 90 && ofCentres.GetLargest() < largestError) ||
                      (vertexShare >= 90 && ofCentres.GetShare(tolerance) > 90);
  return isNear && Accept(state, *sphere);
}
