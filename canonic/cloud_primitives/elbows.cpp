#include <algorithm>

#include "cloud_primitives/junctions.h"
#include "cloud_primitives/region_fits.h"

double ElbowBetweenCylinderExtremities::GetAngleOf(const VRKMathPoint& point) const {
  const VRKMathVector fromCentre = point - axis.origin;
  const double turn = std::atan2(Dot(fromCentre, axis.second), Dot(fromCentre, axis.first));
  return turn < 0 ? turn + 2 * VRKPI : turn;
}

namespace {

// The ends look away from each other's tubes, a suitable distance apart, in one plane.
bool CanBeJoinedByElbow(const CylinderExtremity& a, const CylinderExtremity& b, double radius) {
  constexpr double kSmallestAngle = 10 / VRKRadianToDegree;
  constexpr double kFarthest = 6;  // radii
  const double sine = std::sin(kSmallestAngle), cosine = std::cos(kSmallestAngle);
  const VRKMathVector between = b.centre - a.centre;
  const double distance = between.Norm(), product = Dot(a.direction, b.direction);
  if (distance * distance <= (1 - cosine) * 2 * radius * radius || distance >= kFarthest * radius ||
      product <= -cosine || Dot(a.direction, between) <= -radius * product ||
      radius * product <= Dot(b.direction, between))
    return false;
  VRKMathVector normalA = Cross(between / distance, a.direction),
                normalB = Cross(between / distance, b.direction);
  if (normalA.Normalize() <= sine || normalB.Normalize() <= sine) return false;
  return std::abs(Dot(normalA, b.direction)) < sine && std::abs(Dot(normalB, a.direction)) < sine;
}

}  // namespace

std::optional<ElbowBetweenCylinderExtremities> ComputeElbowBetweenCylinderExtremities(
    const CylinderExtremity& a, const CylinderExtremity& b) {
  constexpr double kLargestRadiusDifference = 0.1;
  constexpr double kSmallestArc = 5 / VRKRadianToDegree;
  const double radius = (a.radius + b.radius) / 2;
  if (!HaveSimilarRadii(a, b, kLargestRadiusDifference) || !CanBeJoinedByElbow(a, b, radius))
    return std::nullopt;

  const VRKMathVector between = b.centre - a.centre;
  const VRKMathVector bisector = (a.direction + b.direction).Normalized();
  if (std::abs(Dot(between, bisector)) >= radius) return std::nullopt;
  const VRKMathVector across = (between - Dot(between, bisector) * bisector).Normalized();
  const VRKMathVector normal = Cross(across, bisector);

  // The centre lies abreast of both ends, half way between them.
  const VRKMathPoint middle = Lerp(a.centre, b.centre, 0.5);
  const auto getCentre = [&](const CylinderExtremity& end) {
    const VRKMathVector inwards = Cross(normal, end.direction);
    return end.centre + Dot(middle - end.centre, across) / Dot(inwards, across) * inwards;
  };
  const VRKMathPoint centre = Lerp(getCentre(a), getCentre(b), 0.5);
  const VRKMathVector first = (a.centre - centre).Normalized();
  const VRKMathVector third = Dot(Cross(normal, a.direction), first) < 0 ? normal : -normal;
  ElbowBetweenCylinderExtremities elbow{{centre, first, Cross(third, first), third},
                                        radius,
                                        (a.centre.DistanceTo(centre) + b.centre.DistanceTo(centre)) / 2,
                                        0};
  elbow.angle = elbow.GetAngleOf(b.centre);
  if (!(elbow.angle > kSmallestArc)) return std::nullopt;
  return elbow;
}

namespace {

// Fits an elbow between two tubes, whose ends are first drawn back: they often reach into the bend.
class ElbowFit {
 public:
  ElbowFit(const CloudDetection& run, const CylinderExtremity& a, const CylinderExtremity& b)
      : m_Run(run), m_A(a), m_B(b) {}

  bool Run() {
    constexpr double kRetraction = 6.0 / 5;  // in radii
    constexpr double kShortestTube = 4;      // in retractions
    const double retraction = (m_A.radius + m_B.radius) / 2 * kRetraction;
    if (std::min(m_A.primitive->_End1.DistanceTo(m_A.primitive->_End2),
                 m_B.primitive->_End1.DistanceTo(m_B.primitive->_End2)) <= kShortestTube * retraction)
      return false;
    const VRKMathPoint endA = m_A.centre, endB = m_B.centre;
    Move(-retraction);
    const auto elbow = ComputeElbowBetweenCylinderExtremities(m_A, m_B);
    if (!elbow) return false;
    m_Elbow = *elbow;
    CollectPointsBeyond(endA, endB);
    return Refine();
  }

  const CylinderExtremity& GetA() const { return m_A; }  // drawn back
  const CylinderExtremity& GetB() const { return m_B; }
  const ElbowBetweenCylinderExtremities& GetElbow() const { return m_Elbow; }

 private:
  void Move(double length) {
    m_A.centre += length * m_A.direction;
    m_B.centre += length * m_B.direction;
  }

  void CollectPointsBeyond(const VRKMathPoint& endA, const VRKMathPoint& endB) {
    constexpr double kReach = 3;
    std::vector<int> around;
    m_Run._Tree->FindNeighborsInSphere(Lerp(endA, endB, 0.5), kReach * (m_A.radius + m_B.radius), around);
    for (const int point : around) {
      const VRKMathPoint& p = m_Run._Points[point];
      if (Dot(p - endA, m_A.direction) > 0 && Dot(p - endB, m_B.direction) > 0) m_Points.push_back(p);
    }
  }

  // Mean distance by which the points lie outside the ring, along the middle of the arc; near points count
  // more. None when too few are near.
  std::optional<double> GetShift() const {
    constexpr double kReach = 5, kWeightBase = 0.7;  // per tolerance
    constexpr int kFewest = 5;
    const auto& [centre, first, second, third] = m_Elbow.axis;
    const VRKMathVector middle = std::cos(m_Elbow.angle / 2) * first + std::sin(m_Elbow.angle / 2) * second;
    int nbNear = 0;
    double sum = 0, weights = 0;
    for (const VRKMathPoint& p : m_Points) {
      const VRKMathVector v = p - centre, w = v - Dot(v, third) * third;
      const VRKMathVector fromSpine = v - m_Elbow.bendRadius / w.Norm() * w;
      const double length = fromSpine.Norm();
      const double distance = std::abs(length - m_Elbow.tubeRadius) / m_Run._ParamToleranceOnVertices;
      if (!(distance < kReach) || length == 0) continue;
      const double weight = std::pow(kWeightBase, distance);
      sum += weight * (1 - m_Elbow.tubeRadius / length) * Dot(middle, fromSpine);
      weights += weight;
      ++nbNear;
    }
    if (nbNear < kFewest) return std::nullopt;
    return sum / weights;
  }

  // Moves both ends until the ring lies amid the points.
  bool Refine() {
    constexpr int kMostPasses = 2000;
    const double smallestShift = m_Run._ParamToleranceOnVertices / 1000;
    for (int pass = 0; pass < kMostPasses; ++pass) {
      const auto shift = GetShift();
      if (!shift) return false;
      Move(*shift);
      const auto elbow = ComputeElbowBetweenCylinderExtremities(m_A, m_B);
      if (!elbow) break;
      m_Elbow = *elbow;
      if (std::abs(*shift) < smallestShift) break;
    }
    return true;
  }

  const CloudDetection& m_Run;
  CylinderExtremity m_A, m_B;
  std::vector<VRKMathPoint> m_Points;
  ElbowBetweenCylinderExtremities m_Elbow;
};

// Whether one can walk over the ring, from point to neighbouring point, from the first tube to the second.
bool IsConnected(CloudDetection& run, const TorusValues& torus, const CylinderExtremity& a,
                 const CylinderExtremity& b) {
  std::vector<int> visited;  // those still to be looked at come last
  const auto visit = [&](int point) {
    run._Tags[point] |= CloudDetection::TAG_VISITED;
    visited.push_back(point);
  };
  for (const int point : a.primitive->_Content)
    if (Dot(a.centre - run._Points[point], a.direction) < a.radius && IsWelcome(run, point, torus))
      visit(point);
  bool isReached = false;
  for (std::size_t next = 0; next < visited.size() && !isReached; ++next)
    for (const int neighbor : run._Graph->GetNeighbors(visited[next])) {
      if ((run._Tags[neighbor] & CloudDetection::TAG_VISITED) || !IsWelcome(run, neighbor, torus)) continue;
      isReached |= run._PrimitivesInv[neighbor] == b.primitive;
      if (!run._PrimitivesInv[neighbor]) visit(neighbor);
    }
  for (const int point : visited) run._Tags[point] &= ~CloudDetection::TAG_VISITED;
  return isReached;
}

std::vector<int> GetPointsBehind(const CloudDetection& run, const CylinderExtremity& end) {
  std::vector<int> kept;
  for (const int point : end.primitive->_Content)
    if (Dot(run._Points[point] - end.centre, end.direction) <= 0) kept.push_back(point);
  return kept;
}

void CutBack(CloudDetection& run, const CylinderExtremity& end, std::vector<int> kept) {
  TubePrimitive& tube = *end.primitive;
  for (const int point : tube._Content) run._PrimitivesInv[point] = nullptr;
  SetContent(run, tube, std::move(kept));
  (Dot(tube._End2 - tube._End1, end.direction) < 0 ? tube._End1 : tube._End2) = end.centre;
}

std::vector<int> GetElbowPoints(const CloudDetection& run, const ElbowBetweenCylinderExtremities& elbow) {
  std::vector<int> points;
  run._Tree->FindNeighborsInSphere(
      elbow.axis.origin, elbow.tubeRadius + elbow.bendRadius + run._ParamToleranceOnVertices, points);
  const TorusValues torus = elbow.GetTorus();
  std::erase_if(points, [&](int point) {
    return run._PrimitivesInv[point] || !IsWelcome(run, point, torus) ||
           elbow.GetAngleOf(run._Points[point]) >= elbow.angle;
  });
  return points;
}

}  // namespace

ElbowPrimitive* DetectElbow(CloudDetection& run, const CylinderExtremity& a, const CylinderExtremity& b) {
  constexpr double kLargestRadiusDifference = 0.2;
  constexpr std::size_t kFewestKept = 51;
  if (!HaveSimilarRadii(a, b, kLargestRadiusDifference)) return nullptr;
  ElbowFit fit(run, a, b);
  if (!fit.Run() || !IsConnected(run, fit.GetElbow().GetTorus(), a, b)) return nullptr;
  std::vector<int> keptA = GetPointsBehind(run, fit.GetA()), keptB = GetPointsBehind(run, fit.GetB());
  if (std::min(keptA.size(), keptB.size()) < kFewestKept) return nullptr;
  CutBack(run, fit.GetA(), std::move(keptA));
  CutBack(run, fit.GetB(), std::move(keptB));

  auto& elbow = run._Primitives.Insert(std::make_unique<ElbowPrimitive>());
  elbow._Elbow = fit.GetElbow();
  SetContent(run, elbow, GetElbowPoints(run, elbow._Elbow));
  Link(elbow, *a.primitive);
  Link(elbow, *b.primitive);
  return &elbow;
}
