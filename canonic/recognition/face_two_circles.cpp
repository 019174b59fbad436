#include "kernels/folded_angle.h"
#include "recognition/face_candidates.h"

namespace {

// The cone through the two circles with parallel planes that differ most in their radius; the larger one
// first.
std::optional<TruncatedCone> FindConeThroughCircles(const FaceRecognition& state) {
  constexpr double kParallel = 5;                          // degrees
  const double smallestHeight = ScaleLimit(state, 0.001);  // between the centres
  const std::vector<InitialCircle>& circles = state._InitCircles;
  const InitialCircle *first = nullptr, *second = nullptr;
  double largestDifference = -1;
  for (const InitialCircle& a : circles)
    for (const InitialCircle& b : circles) {
      const double difference = a.radius - b.radius;
      if (difference <= largestDifference || difference < 0 ||
          a.centre.DistanceTo(b.centre) <= smallestHeight || FoldedAngle(a.axis, b.axis) >= kParallel)
        continue;
      largestDifference = difference;
      first = &a;
      second = &b;
    }
  if (!first) return std::nullopt;
  return TruncatedCone{first->centre, second->centre, (second->centre - first->centre).Normalized(),
                       first->radius, second->radius};
}

}  // namespace

bool DetectCylOrConeByTwoCircles(FaceRecognition& state) {
  const auto cone = FindConeThroughCircles(state);
  if (!cone) return false;
  Test_wrt_BestForm(state, *cone);
  if (state._MaxRadiusIsSet && cone->radius1 > state._MaxRadius) return false;
  const bool isNear = CandidateErrors(*cone, state._FilteredPoints).GetLargest() <= state._TolCheck / 2 ||
                      CandidateErrors(*cone, state._FilteredCenters).GetShare(state._TolCheck) > 90;
  return isNear && Accept(state, *cone);
}
