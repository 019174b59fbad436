#include <algorithm>

#include "cloud_primitives/adjacency.h"
#include "cloud_primitives/region_fits.h"
#include "cloud_primitives/step_timer.h"
#include "cloud_primitives/tube_candidates.h"
#include "cloud_primitives/two_plane_forms.h"
#include "cloud_primitives/version1_steps.h"

namespace {

double GetSizeRatio(const AbstractPrimitive& a, const AbstractPrimitive& b) {
  const auto [smaller, larger] = std::minmax({a._Content.size(), b._Content.size()});
  return static_cast<double>(larger) / static_cast<double>(smaller);
}

// Follows the wall of a pipe from plane to plane.
class SequenceSearch {
 public:
  explicit SequenceSearch(const CloudDetection& run) : m_Run(run) {}

  // The seed and what follows it.
  std::vector<AbstractPrimitive*> FindASequenceOfPlane(PlanePrimitive& seed) {
    std::vector<AbstractPrimitive*> sequence{&seed};
    m_Known = {&seed};
    for (std::size_t next = 0; next < sequence.size(); ++next)
      for (PlanePrimitive* plane : FindTheBestNeighborPrimitive(*As<PlanePrimitive>(sequence[next])))
        if (m_Known.insert(plane).second) sequence.push_back(plane);
    return sequence;
  }
  // Some planes follow one another without touching, in parallel.
  bool HasFoundParallelPlanes() const { return m_HasFoundParallelPlanes; }

 private:
  static constexpr double kSimilarNormals = 45;  // degrees

  std::vector<PlanePrimitive*> FindTheBestNeighborPrimitive(const PlanePrimitive& plane);
  std::vector<PlanePrimitive*> FindParallelPlanes(const PlanePrimitive& plane);

  const CloudDetection& m_Run;
  AbstractPrimitive::Set m_Known;  // the sequence
  int m_NbBestNeighbors = 0;
  bool m_HasFoundParallelPlanes = false;
};

// The neighbour of similar size whose normal is nearest; without one, at the start of a sequence, those of
// other sizes that form a tube with the plane.
std::vector<PlanePrimitive*> SequenceSearch::FindTheBestNeighborPrimitive(const PlanePrimitive& plane) {
  constexpr double kSimilarSize = 3;
  constexpr int kSequenceStart = 4;
  PlanePrimitive* best = nullptr;
  std::vector<PlanePrimitive*> unequal;
  bool hasFreeNeighbor = false;
  double smallestAngle = 180;
  for (AbstractPrimitive* neighbor : GetNeighbors(plane)) {
    if (m_Known.contains(neighbor)) continue;
    hasFreeNeighbor = true;
    auto* other = As<PlanePrimitive>(neighbor);
    if (!other || !AreParallel(plane._Plane.normal, other->_Plane.normal, kSimilarNormals)) continue;
    const double angle = plane._Plane.normal.AngleTo(other->_Plane.normal);
    if (GetSizeRatio(plane, *other) > kSimilarSize) {
      unequal.push_back(other);
    } else if (angle <= smallestAngle) {
      smallestAngle = angle;
      best = other;
    }
  }
  if (best) {
    ++m_NbBestNeighbors;
    return {best};
  }
  std::erase_if(unequal, [&](const PlanePrimitive* other) {
    const auto cylinder = RansacCylinder(plane._Plane, other->_Plane);
    return m_NbBestNeighbors >= kSequenceStart || !cylinder || !HasSoughtRadius(m_Run, cylinder->radius);
  });
  return !unequal.empty() || hasFreeNeighbor ? unequal : FindParallelPlanes(plane);
}

std::vector<PlanePrimitive*> SequenceSearch::FindParallelPlanes(const PlanePrimitive& plane) {
  constexpr double kSimilarSize = 2;
  std::vector<PlanePrimitive*> parallel;
  for (AbstractPrimitive* found : FindPrimitivesAround(m_Run, plane))
    if (auto* other = As<PlanePrimitive>(found);
        other && !m_Known.contains(other) && GetSizeRatio(plane, *other) <= kSimilarSize &&
        AreParallel(plane._Plane.normal, other->_Plane.normal, kSimilarNormals / 10))
      parallel.push_back(other);
  m_HasFoundParallelPlanes |= !parallel.empty();
  return parallel;
}

std::optional<CylinderValues> FitSequence(const CloudDetection& run, const PlanePrimitive& seed,
                                          std::span<AbstractPrimitive* const> sequence,
                                          bool hasParallelPlanes) {
  constexpr double kWorthRefining = 20, kAccepted = 75;  // percent
  constexpr int kNbIterations = 1000;
  OrientedPoints points;
  for (const AbstractPrimitive* plane : sequence) points.Append(run, plane->_Content);
  CylinderValues cylinder;
  const bool isFitted = FitLeastSquareCylinder(run, points, cylinder);
  if (!hasParallelPlanes &&
      ((!seed._IsLeftOver && std::ssize(points.positions) < run._ParamSizeOfNeighborhood) || !isFitted ||
       GetWelcomePercentage(run, points.positions, cylinder) <= kWorthRefining))
    return std::nullopt;
  if (RefineCylinder(run, points.positions, kNbIterations, cylinder) < kAccepted ||
      !HasSoughtRadius(run, cylinder.radius))
    return std::nullopt;
  return cylinder;
}

}  // namespace

void DetectCylinderWithRansacBqv(CloudDetection& run) {
  const StepTimer timer("DetectCylinderWithRansacBqv : ");
  for (PlanePrimitive* seed : run._Primitives.GetAll<PlanePrimitive>()) {
    if (seed->_Removed) continue;
    SequenceSearch search(run);
    const std::vector<AbstractPrimitive*> sequence = search.FindASequenceOfPlane(*seed);
    if (sequence.size() < 2) continue;
    const auto cylinder = FitSequence(run, *seed, sequence, search.HasFoundParallelPlanes());
    if (!cylinder) continue;
    auto& tube = run._Primitives.Insert(std::make_unique<TubePrimitive>());
    tube._State = AbstractPrimitive::TUBE_OF_PLANES;
    TakeOver(run, tube, sequence);
    SetGeometry(run, tube, *cylinder);
  }
}
