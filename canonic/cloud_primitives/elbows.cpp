#include <algorithm>
#include <array>
#include <map>

#include "cloud_primitives/bend_pieces.h"
#include "cloud_primitives/junctions.h"
#include "system/parallel.h"

double ElbowBetweenCylinderExtremities::GetAngleOf(const VRKMathPoint& point) const {
  const VRKMathVector fromCentre = point - axis.origin;
  const double turn = std::atan2(Dot(fromCentre, axis.second), Dot(fromCentre, axis.first));
  return turn < 0 ? turn + 2 * VRKPI : turn;
}

namespace {

// Free points at the bend, no farther from its ring than that.
std::vector<int> FindFreePoints(const CloudDetection& run, const ElbowBetweenCylinderExtremities& elbow,
                                double farthest) {
  std::vector<int> points;
  run._Tree->FindNeighborsInSphere(elbow.axis.origin, elbow.tubeRadius + elbow.bendRadius + farthest, points);
  const TorusValues torus = elbow.GetTorus();
  std::erase_if(points, [&](int point) {
    return run._PrimitivesInv[point] || !(GetDistance(torus, run._Points[point]) < farthest) ||
           elbow.GetAngleOf(run._Points[point]) >= elbow.angle;
  });
  return points;
}

// Fits an elbow between two tubes. Their axes leave one unknown: how far from their corner the bend begins.
// Where they turn back, the corner lies far away or nowhere, and that is measured from between their ends.
class ElbowFit {
 public:
  ElbowFit(const CloudDetection& run, const CylinderExtremity& a, const CylinderExtremity& b)
      : m_Run(run), m_A(a), m_B(b), m_Radius((a.radius + b.radius) / 2) {}

  bool Run() {
    constexpr double kSmallestTurn = 10 / VRKRadianToDegree, kMostParallel = 25 / VRKRadianToDegree;
    m_Turn = m_A.direction.GetAngleTo(-m_B.direction);
    if (m_Turn < kSmallestTurn) return false;
    const bool turnsBack = m_Turn > VRKPI - kMostParallel;
    if (turnsBack && !HaveCommonSet()) return false;
    if (!(turnsBack ? FindMiddle() : FindCorner())) return false;
    m_Middle = Lerp(m_A.centre, m_B.centre, 0.5);
    const std::vector<int> around = FindPointsAround();
    if (turnsBack && !MayHaveRing(around)) return false;
    constexpr std::size_t kEnough = 5000;
    const double way = FindBeginning(TakeAtMost(kEnough, around));
    m_Elbow = MakeElbow(way);
    m_A.centre -= way * m_A.direction;
    m_B.centre -= way * m_B.direction;
    return !turnsBack || HasRing(m_Elbow, kMostBeside);
  }

  const CylinderExtremity& GetA() const { return m_A; }  // where the bend begins
  const CylinderExtremity& GetB() const { return m_B; }
  const ElbowBetweenCylinderExtremities& GetElbow() const { return m_Elbow; }

 private:
  static constexpr double kFarthestBehind = 4;  // radii by which a tube may reach into the bend
  // Points near a bend but not on it, for each on it: 0.1 at most, but 0.4 or more where walls touch a place
  // without one.
  static constexpr double kMostBeside = 0.25;

  // Moves both ends there. The axes pass each other closely, ahead of the ends or not far behind.
  bool FindCorner() {
    constexpr double kLargestOffset = 0.5;  // in radii
    VRKMathLine a, b;
    a.Set(m_A.centre, m_A.centre + m_A.direction);
    b.Set(m_B.centre, m_B.centre + m_B.direction);
    m_LongestWay = kWidestBend * m_Radius * std::tan(m_Turn / 2);
    double onA = 0, onB = 0;
    if (a.Intersect(b, VRKMathInfinite, kLargestOffset * m_Radius, onB, onA) != 1 ||
        std::min(onA, onB) < -kFarthestBehind * m_Radius || std::max(onA, onB) > m_LongestWay + m_Radius)
      return false;
    m_A.centre = a.EvalPoint(onA);
    m_B.centre = b.EvalPoint(onB);
    m_Across = Cross(m_A.direction, m_B.direction).Normalized();
    m_Reach = m_LongestWay + 2 * m_Radius;
    return true;
  }

  bool HaveCommonSet() const {
    return std::ranges::find_first_of(m_A.around, m_B.around) != m_A.around.end();
  }

  // Moves the farther end back until it lies abreast of the other one.
  bool FindMiddle() {
    constexpr double kFarthestBefore = 1;  // radii by which both tubes may end before the bend
    const VRKMathVector outwards = (m_A.direction + m_B.direction).Normalized();
    const double ahead = Dot(m_A.centre - m_B.centre, outwards);
    CylinderExtremity& farther = ahead > 0 ? m_A : m_B;
    farther.centre -= std::abs(ahead) / Dot(farther.direction, outwards) * farther.direction;
    m_ToA = (m_A.centre - m_B.centre) / 2;
    m_ShortestWay = -kFarthestBefore * m_Radius;
    m_LongestWay = kFarthestBehind * m_Radius - std::abs(ahead);
    if (m_ToA.Norm() > kWidestBend * m_Radius || m_LongestWay <= m_ShortestWay) return false;
    if (Dot(m_A.direction, m_ToA) > 0) m_Turn = 2 * VRKPI - m_Turn;
    m_Across = Cross(m_A.direction, m_ToA).Normalized();
    m_Reach = m_ToA.Norm() + kFarthestBehind * m_Radius;
    return true;
  }

  // Around the middle, at the height of the pipes.
  std::vector<int> FindPointsAround() const {
    std::vector<int> around;
    m_Run._Tree->FindNeighborsInSphere(m_Middle, m_Reach, around);
    const double reach = m_Radius + GetFarthest();
    std::erase_if(
        around, [&](int point) { return std::abs(Dot(m_Run._Points[point] - m_Middle, m_Across)) > reach; });
    return around;
  }

  // What lies farther off than a few tolerances belongs to other things.
  double GetFarthest() const { return 3 * m_Run._ParamToleranceOnVertices; }

  ElbowBetweenCylinderExtremities MakeElbow(double way) const {
    const VRKMathVector inwards = -(m_A.direction + m_B.direction).Normalized();
    const double sine = std::sin(m_Turn / 2), gap = m_ToA.Norm();
    const VRKMathPoint centre = m_Middle + (way + gap * std::cos(m_Turn / 2)) / sine * inwards;
    const VRKMathVector first = (m_Middle + m_ToA - way * m_A.direction - centre).Normalized();
    return {{centre, first, m_A.direction, Cross(first, m_A.direction)},
            m_Radius,
            way / std::tan(m_Turn / 2) + gap / sine,
            m_Turn};
  }

  // Sum of the squared distances to the arc and to the pipes outside it.
  double GetSquares(const ElbowBetweenCylinderExtremities& elbow,
                    std::span<const VRKMathPoint> points) const {
    const TorusValues torus = elbow.GetTorus();
    const CylinderValues pipeA{m_A.centre, m_A.direction, m_A.radius},
        pipeB{m_B.centre, m_B.direction, m_B.radius};
    const double farthest = GetFarthest();
    double squares = 0;
    for (const VRKMathPoint& p : points) {
      const double distance = elbow.GetAngleOf(p) < elbow.angle
                                  ? GetDistance(torus, p)
                                  : std::min(GetDistance(pipeA, p), GetDistance(pipeB, p));
      squares += std::pow(std::min(distance, farthest), 2);
    }
    return squares;
  }

  // The way from the middle back to where the bend begins: tries ever closer ones round the best.
  double FindBeginning(const std::vector<int>& around) const {
    constexpr int kSteps = 40;
    const std::vector<VRKMathPoint> points = GetPositions(m_Run, around);
    double low = m_ShortestWay, high = m_LongestWay, best = low;
    while (high - low > m_Run._ParamToleranceOnVertices / 10) {
      const double step = (high - low) / kSteps;
      std::array<double, kSteps> squares;
      squares.fill(VRKMathInfinite);
      VRKParallelFor(1, kSteps, [&](int i) { squares[i] = GetSquares(MakeElbow(low + i * step), points); });
      best = low + static_cast<double>(std::ranges::min_element(squares) - squares.begin()) * step;
      low = best - step;
      high = best + step;
    }
    return best;
  }

  // Most pairs among many parallel pipes have no bend. Few points tell that, but place a bend only roughly.
  bool MayHaveRing(const std::vector<int>& around) const {
    constexpr std::size_t kFew = 300;
    constexpr double kMostBesideRough = 2;
    return HasRing(MakeElbow(FindBeginning(TakeAtMost(kFew, around))), kMostBesideRough);
  }

  // Any parallel pipes have an arc between their ends, and a floor or a wall that touches it has points
  // there. Those of a bend are not flat, and have few others beside them.
  bool HasRing(const ElbowBetweenCylinderExtremities& elbow, double mostBeside) const {
    const TorusValues torus = elbow.GetTorus();
    std::vector<int> ring;
    std::size_t nbBeside = 0;
    for (const int point : FindFreePoints(m_Run, elbow, GetFarthest()))
      if (IsWelcome(m_Run, point, torus))
        ring.push_back(point);
      else
        ++nbBeside;
    return std::ssize(ring) >= m_Run._ParamSizeOfNeighborhood &&
           static_cast<double>(nbBeside) <= mostBeside * static_cast<double>(ring.size()) &&
           !IsFlat(m_Run, GetPositions(m_Run, ring));
  }

  const CloudDetection& m_Run;
  CylinderExtremity m_A, m_B;
  double m_Radius;
  double m_Turn = 0;      // radians, up to 2π
  VRKMathPoint m_Middle;  // the corner, or between the ends that lie abreast
  VRKMathVector m_ToA;    // from there to the first axis; zero at the corner
  VRKMathVector m_Across;
  double m_ShortestWay = 0, m_LongestWay = 0;  // from there back to the beginning of the bend
  double m_Reach = 0;                          // from there to all that belongs to the bend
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

// Free points have the same number when one can walk from one to the other over free neighbours; all others
// have 0.
std::vector<int> NumberConnectedSets(const CloudDetection& run) {
  std::vector<int> numbers(run._Points.size()), pending;
  int last = 0;
  for (int seed = 0; seed < run.NbOfVertices(); ++seed) {
    if (run._PrimitivesInv[seed] || numbers[seed]) continue;
    numbers[seed] = ++last;
    pending.push_back(seed);
    while (!pending.empty()) {
      const int point = pending.back();
      pending.pop_back();
      for (const int neighbor : run._Graph->GetNeighbors(point)) {
        if (run._PrimitivesInv[neighbor] || numbers[neighbor]) continue;
        numbers[neighbor] = last;
        pending.push_back(neighbor);
      }
    }
  }
  return numbers;
}

}  // namespace

void FindFreePointsAround(const CloudDetection& run, std::span<CylinderExtremity> ends) {
  constexpr double kReach = 2;  // radii: the tube ends where the bend has left its wall
  const std::vector<int> numbers = NumberConnectedSets(run);
  VRKParallelFor(0, static_cast<int>(ends.size()), [&](int i) {
    std::vector<int> points;
    run._Tree->FindNeighborsInSphere(ends[i].centre, kReach * ends[i].radius, points);
    std::map<int, std::vector<int>> sets;
    for (const int point : points)
      if (numbers[point]) sets[numbers[point]].push_back(point);
    for (const auto& [number, set] : sets)
      if (!IsFlat(run, GetPositions(run, set))) ends[i].around.push_back(number);
  });
}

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
  SetContent(run, elbow, FindFreePoints(run, elbow._Elbow, run._ParamToleranceOnVertices));
  Link(elbow, *a.primitive);
  Link(elbow, *b.primitive);
  return &elbow;
}
