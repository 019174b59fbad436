#include "kernels/folded_angle.h"
#include "recognition/face_candidates.h"

namespace {

// The cone through the two circles with parallel planes that differ most in their radius; the larger one
// first.
std::optional<TruncatedCone> FindConeThroughCircles(const std::vector<InitialCircle>& circles) {
  constexpr double kParallel = 5;            // degrees
  constexpr double kSmallestHeight = 0.001;  // between the centres
  const InitialCircle *first = nullptr, *second = nullptr;
  double largestDifference = -1;
  for (const InitialCircle& a : circles)
    for (const InitialCircle& b : circles) {
      const double difference = a.radius - b.radius;
      if (difference <= largestDifference || difference < 0 ||
          a.centre.DistanceTo(b.centre) <= kSmallestHeight || FoldedAngle(a.axis, b.axis) >= kParallel)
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
  const auto cone = FindConeThroughCircles(state._InitCircles);
  if (!cone) return false;
  Offer(state, *cone);
  const bool isNear = CandidateErrors(*cone, state._FilteredPoints).GetLargest() <= state._TolCheck / 2 ||
                      CandidateErrors(*cone, state._FilteredCenters).GetShare(state._TolCheck) > 90;
  return isNear && Accept(state, *cone);
}
