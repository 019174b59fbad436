/*
 * Finds a plane that holds many points of a cloud, even if others lie far off it, by random draws
 * of three. RansacForPlaneDetection takes the best plane of DrawBestPlane, fits it again to the
 * points near it and puts it in the state if it keeps nearly as many. With an imposed normal just
 * the position is sought. The indices of the points held, counted from 0, go to
 * state._ListOfPointsOK, which stays empty on failure.
 */
#include "recognition/face_recognition.h"

namespace {

// A plane through three points, which count as lying on it exactly.
struct DrawnPlane {
  std::array<std::size_t, 3> drawn{};
  PlaneValues plane;
  std::size_t nbPoints = 0;  // nearer than the tolerance
  double meanDistance = VRKMathInfinite;

  bool IsDrawn(std::size_t i) const { return i == drawn[0] || i == drawn[1] || i == drawn[2]; }
  bool Contains(std::size_t i, const VRKMathPoint& p, double tolerance) const {
    return IsDrawn(i) || GetDistance(plane, p) < tolerance;
  }
  bool IsBetterThan(const DrawnPlane& other) const {
    return nbPoints > other.nbPoints || (nbPoints == other.nbPoints && meanDistance < other.meanDistance);
  }
};

VRKMathPoint GetMean(std::span<const VRKMathPoint> points) {
  VRKMathVector sum;
  for (const VRKMathPoint& p : points) sum += p - points[0];
  return points[0] + sum / static_cast<double>(points.size());
}

void CountPoints(DrawnPlane& drawn, std::span<const VRKMathPoint> points, double tolerance) {
  double sum = 0;
  // The three drawn points count at once, with distance 0. Two more at 0.1 and 0.3 make 5 points
  // and a mean of 0.08.
  drawn.nbPoints = 3;
  for (std::size_t i = 0; i < points.size(); ++i) {
    const double distance = GetDistance(drawn.plane, points[i]);
    if (!(distance < tolerance) || drawn.IsDrawn(i)) continue;
    ++drawn.nbPoints;
    sum += distance;
  }
  drawn.meanDistance = sum / static_cast<double>(drawn.nbPoints);
}

// Draws after which a plane of half the points has been met with 99 % certainty.
int GetNbDraws(const FaceRecognition& state) {
  if (state._RansacNbIterations1 != 0) return state._RansacNbIterations1;
  const std::size_t size = state._Points.size();
  // 100 points give a share of 0.5 and 34 draws; 5 points give 2 / 5 and 69. The caller's check
  // for three points keeps the share above 0, where the divisor below would vanish.
  const double share = static_cast<double>(size / 2) / static_cast<double>(size);
  return static_cast<int>(std::log(1 - 0.99) / std::log(1 - std::pow(share, 3)));
}

// Without points when no draw gave a plane. Three points on one line give none, nor do those whose plane
// misses a wanted first point: such draws do not count, up to a limit.
DrawnPlane DrawBestPlane(FaceRecognition& state, const VRKMathVector* imposedNormal) {
  const std::vector<VRKMathPoint>& points = state._Points;
  const int nbDraws = GetNbDraws(state);
  DrawnPlane best;
  // With 34 draws up to 35 count, and the loop ends after 681 rounds at the latest, however few of
  // them count. The limit is worked out in 64 bits, so a large number of draws cannot overflow it.
  for (std::int64_t counted = 0, all = 0; counted <= nbDraws && all <= 20 * std::int64_t{nbDraws}; ++all) {
    DrawnPlane candidate;
    for (std::size_t& i : candidate.drawn) i = state._Random() % points.size();
    const auto& [a, b, c] = candidate.drawn;
    if (a == b || b == c || a == c) {
      ++counted;
      continue;
    }
    VRKMathPlane through;
    // With an imposed normal three points on one line will do, as their mean is enough to fix the
    // position.
    if (!through.Set(points[a], points[b], points[c]) && !imposedNormal) continue;
    candidate.plane = {GetMean(std::array{points[a], points[b], points[c]}),
                       imposedNormal ? *imposedNormal : through.GetNormal()};
    // A value of 0 or more in _RansacNbIterations2 demands that the plane holds point 0.
    if (state._RansacNbIterations2 >= 0 && !candidate.Contains(0, points[0], state._TolOnVertices)) continue;
    CountPoints(candidate, points, state._TolOnVertices);
    if (candidate.IsBetterThan(best)) best = candidate;
    ++counted;
  }
  return best;
}

// The drawn points first.
std::vector<std::size_t> ListPoints(const DrawnPlane& plane, std::span<const VRKMathPoint> points,
                                    double tolerance) {
  std::vector<std::size_t> list(plane.drawn.begin(), plane.drawn.end());
  for (std::size_t i = 0; i < points.size(); ++i)
    if (!plane.IsDrawn(i) && plane.Contains(i, points[i], tolerance)) list.push_back(i);
  return list;
}

}  // namespace

void RansacForPlaneDetection(FaceRecognition& state, const VRKMathVector* imposedNormal) {
  state._ListOfPointsOK.RemoveAll();
  const std::vector<VRKMathPoint>& points = state._Points;
  if (points.size() < 3) return;
  const DrawnPlane best = DrawBestPlane(state, imposedNormal);
  // Three points have a plane of their own, so they prove nothing unless they are the whole cloud.
  if (best.nbPoints == 0 || (best.nbPoints < 4 && points.size() > 3)) return;

  std::vector<std::size_t> list = ListPoints(best, points, state._TolOnVertices);
  std::vector<VRKMathPoint> onPlane;
  for (const std::size_t i : list) onPlane.push_back(points[i]);
  const auto mean = imposedNormal ? std::nullopt : FindMeanPlane(onPlane);
  if (!imposedNormal && !mean) return;
  const PlaneValues plane{GetMean(onPlane), imposedNormal ? *imposedNormal : mean->GetNormal()};

  // The fitted plane may lose some of the points and win others.
  std::vector<char> isListed(points.size());
  for (const std::size_t i : list) isListed[i] = 1;
  for (std::size_t i = 0; i < points.size(); ++i)
    if (!isListed[i]) list.push_back(i);
  std::erase_if(list,
                [&](std::size_t i) { return !(GetDistance(plane, points[i]) <= state._TolOnVertices); });
  // Drawn with 40 points, the plane must still hold 38 after the fit; otherwise the state keeps
  // its forms.
  if (static_cast<double>(list.size()) < 0.95 * static_cast<double>(best.nbPoints)) return;
  for (const std::size_t i : list) state._ListOfPointsOK.Append(static_cast<int>(i));
  // A form is replaced where the state already has one, not created.
  if (state._Form) state._Form = plane;
  if (state._BestForm) SetBestForm(state, plane);
}
