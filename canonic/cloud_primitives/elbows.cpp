#include <algorithm>

#include "cloud_primitives/bend_pieces.h"
#include "cloud_primitives/junctions.h"

double ElbowBetweenCylinderExtremities::GetAngleOf(const VRKMathPoint& point) const {
  const VRKMathVector fromCentre = point - axis.origin;
  const double turn = std::atan2(Dot(fromCentre, axis.second), Dot(fromCentre, axis.first));
  return turn < 0 ? turn + 2 * VRKPI : turn;
}

namespace {

// Fits an elbow between two tubes. Their axes meet in a corner, which leaves one unknown: how far from it the
// bend begins.
class ElbowFit {
 public:
  ElbowFit(const CloudDetection& run, const CylinderExtremity& a, const CylinderExtremity& b)
      : m_Run(run), m_A(a), m_B(b), m_Radius((a.radius + b.radius) / 2) {}

  bool Run() {
    if (!FindCorner()) return false;
    CollectPoints();
    FindBeginning();
    return true;
  }

  const CylinderExtremity& GetA() const { return m_A; }  // where the bend begins
  const CylinderExtremity& GetB() const { return m_B; }
  const ElbowBetweenCylinderExtremities& GetElbow() const { return m_Elbow; }

 private:
  // The axes pass each other closely, ahead of both ends or not far behind: these may reach into the bend.
  bool FindCorner() {
    constexpr double kSmallestTurn = 10 / VRKRadianToDegree;
    constexpr double kLargestOffset = 0.5, kFarthestBehind = 4;  // in radii
    m_Turn = m_A.direction.GetAngleTo(-m_B.direction);
    if (m_Turn < kSmallestTurn || m_Turn > VRKPI - kSmallestTurn) return false;
    VRKMathLine a, b;
    a.Set(m_A.centre, m_A.centre + m_A.direction);
    b.Set(m_B.centre, m_B.centre + m_B.direction);
    double onA = 0, onB = 0;
    if (a.Intersect(b, VRKMathInfinite, kLargestOffset * m_Radius, onB, onA) != 1 ||
        std::min(onA, onB) < -kFarthestBehind * m_Radius || std::max(onA, onB) > GetLongestWay() + m_Radius)
      return false;
    m_A.centre = a.EvalPoint(onA);
    m_B.centre = b.EvalPoint(onB);
    m_Corner = Lerp(m_A.centre, m_B.centre, 0.5);
    return true;
  }

  // From the corner to the beginning of the widest bend.
  double GetLongestWay() const { return kWidestBend * m_Radius * std::tan(m_Turn / 2); }

  // Around the corner, at the height of the pipes.
  void CollectPoints() {
    constexpr std::size_t kEnough = 5000;
    std::vector<int> around;
    m_Run._Tree->FindNeighborsInSphere(m_Corner, GetLongestWay() + 2 * m_Radius, around);
    const VRKMathVector across = Cross(m_A.direction, m_B.direction).Normalized();
    const double reach = m_Radius + GetFarthest();
    std::erase_if(around,
                  [&](int point) { return std::abs(Dot(m_Run._Points[point] - m_Corner, across)) > reach; });
    m_Points = GetPositions(m_Run, TakeAtMost(kEnough, around));
  }

  // What lies farther off than a few tolerances belongs to other things.
  double GetFarthest() const { return 3 * m_Run._ParamToleranceOnVertices; }

  ElbowBetweenCylinderExtremities MakeElbow(double way) const {
    const VRKMathVector inwards = -(m_A.direction + m_B.direction).Normalized();
    const VRKMathPoint centre = m_Corner + way / std::sin(m_Turn / 2) * inwards;
    const VRKMathVector first = (m_Corner - way * m_A.direction - centre).Normalized();
    return {{centre, first, m_A.direction, Cross(first, m_A.direction)},
            m_Radius,
            way / std::tan(m_Turn / 2),
            m_Turn};
  }

  // Sum of the squared distances to the arc and to the pipes outside it.
  double GetSquares(const ElbowBetweenCylinderExtremities& elbow) const {
    const TorusValues torus = elbow.GetTorus();
    const CylinderValues pipeA{m_A.centre, m_A.direction, m_A.radius},
        pipeB{m_B.centre, m_B.direction, m_B.radius};
    const double farthest = GetFarthest();
    double squares = 0;
    for (const VRKMathPoint& p : m_Points) {
      const double distance = elbow.GetAngleOf(p) < elbow.angle
                                  ? GetDistance(torus, p)
                                  : std::min(GetDistance(pipeA, p), GetDistance(pipeB, p));
      squares += std::pow(std::min(distance, farthest), 2);
    }
    return squares;
  }

  // Tries ever closer beginnings round the best.
  void FindBeginning() {
    constexpr int kSteps = 40;
    double low = 0, high = GetLongestWay(), best = 0;
    while (high - low > m_Run._ParamToleranceOnVertices / 10) {
      const double step = (high - low) / kSteps;
      double fewest = VRKMathInfinite;
      for (int i = 1; i < kSteps; ++i) {
        const double squares = GetSquares(MakeElbow(low + i * step));
        if (squares >= fewest) continue;
        fewest = squares;
        best = low + i * step;
      }
      low = best - step;
      high = best + step;
    }
    m_Elbow = MakeElbow(best);
    m_A.centre -= best * m_A.direction;
    m_B.centre -= best * m_B.direction;
  }

  const CloudDetection& m_Run;
  CylinderExtremity m_A, m_B;
  double m_Radius;
  double m_Turn = 0;  // radians
  VRKMathPoint m_Corner;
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
  constexpr double kLargestRadiusDifference = 0.1;
  constexpr double kShortestTube = 4.8;  // in radii
  constexpr std::size_t kFewestKept = 51;
  const auto isShort = [](const CylinderExtremity& end) {
    return end.primitive->_End1.DistanceTo(end.primitive->_End2) <= kShortestTube * end.radius;
  };
  if (!HaveSimilarRadii(a, b, kLargestRadiusDifference) || isShort(a) || isShort(b)) return nullptr;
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
