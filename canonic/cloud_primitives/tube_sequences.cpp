#include <algorithm>
#include <unordered_map>

#include "cloud_primitives/adjacency.h"
#include "cloud_primitives/region_fits.h"
#include "cloud_primitives/step_timer.h"
#include "cloud_primitives/two_plane_forms.h"
#include "cloud_primitives/version1_steps.h"
#include "kernels/folded_angle.h"
#include "mesh_tools/facet_sets.h"

namespace {

double GetSizeRatio(const AbstractPrimitive& a, const AbstractPrimitive& b) {
  const auto [smaller, larger] = std::minmax({a._Content.size(), b._Content.size()});
  return static_cast<double>(larger) / static_cast<double>(smaller);
}

constexpr double kSimilarNormals = 45;  // degrees

// Which planes lie around one another, alike in size and parallel. Each search is made once and looks at
// planes before it looks at points: around a long strip lies half of a rack of pipes.
class ParallelPlanes {
 public:
  explicit ParallelPlanes(const CloudDetection& run) : m_Run(run) {
    for (PlanePrimitive* plane : run._Primitives.GetAll<PlanePrimitive>()) {
      if (plane->_Content.empty()) continue;
      const VRKMathBox box = GetBoxOfPoints(GetPositions(run, plane->_Content));
      m_Planes.push_back({plane, plane->_Content.size(), box});
    }
    std::stable_sort(m_Planes.begin(), m_Planes.end(),
                     [](const Entry& a, const Entry& b) { return a.nbPoints < b.nbPoints; });
  }

  // Some may have been removed since.
  std::span<PlanePrimitive* const> GetAround(const PlanePrimitive& plane) {
    const auto [place, isNew] = m_Around.try_emplace(&plane);
    if (isNew) place->second = Find(plane);
    return place->second;
  }

 private:
  struct Entry {
    PlanePrimitive* plane;
    std::size_t nbPoints;
    VRKMathBox box;
  };

  std::vector<PlanePrimitive*> Find(const PlanePrimitive& plane) const {
    constexpr double kLargestAngle = kSimilarNormals / 10 / VRKRadianToDegree;
    const double smallestCosine = std::cos(kLargestAngle);
    const std::size_t nbPoints = plane._Content.size();
    const auto [centre, radius] = GetSurroundings(m_Run, plane);
    const auto isAround = [&, centre = centre, radius = radius](const Entry& entry) {
      return entry.box.IsContaining(centre, radius) &&
             std::any_of(entry.plane->_Content.begin(), entry.plane->_Content.end(), [&](int point) {
               return m_Run._Points[point].SquareDistanceTo(centre) <= radius * radius;
             });
    };
    std::vector<PlanePrimitive*> found;
    auto entry = std::partition_point(m_Planes.begin(), m_Planes.end(),
                                      [&](const Entry& e) { return 2 * e.nbPoints < nbPoints; });
    for (; entry != m_Planes.end() && entry->nbPoints <= 2 * nbPoints; ++entry)
      if (std::abs(Dot(entry->plane->_Plane.normal, plane._Plane.normal)) >= smallestCosine &&
          isAround(*entry))
        found.push_back(entry->plane);
    return found;
  }

  const CloudDetection& m_Run;
  std::vector<Entry> m_Planes;  // the smallest first
  std::unordered_map<const PlanePrimitive*, std::vector<PlanePrimitive*>> m_Around;
};

// Follows the wall of a pipe from plane to plane.
class SequenceSearch {
 public:
  SequenceSearch(const CloudDetection& run, ParallelPlanes& parallelPlanes)
      : m_Run(run), m_ParallelPlanes(parallelPlanes) {}

  // The seed and what follows it, until that is more than any pipe has.
  std::vector<AbstractPrimitive*> FindASequenceOfPlane(PlanePrimitive& seed) {
    constexpr std::size_t kMostPlanes = 200;
    std::vector<AbstractPrimitive*> sequence{&seed};
    m_Known = {&seed};
    for (std::size_t next = 0; next < sequence.size() && sequence.size() < kMostPlanes; ++next)
      for (PlanePrimitive* plane : FindTheBestNeighborPrimitive(*As<PlanePrimitive>(sequence[next])))
        if (m_Known.insert(plane).second) sequence.push_back(plane);
    return sequence;
  }
  // Some planes follow one another without touching, in parallel.
  bool HasFoundParallelPlanes() const { return m_HasFoundParallelPlanes; }

 private:
  std::vector<PlanePrimitive*> FindTheBestNeighborPrimitive(const PlanePrimitive& plane);
  std::vector<PlanePrimitive*> FindParallelPlanes(const PlanePrimitive& plane);

  const CloudDetection& m_Run;
  ParallelPlanes& m_ParallelPlanes;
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
    if (!other || FoldedAngle(plane._Plane.normal, other->_Plane.normal) > kSimilarNormals) continue;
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
  std::vector<PlanePrimitive*> parallel;
  for (PlanePrimitive* other : m_ParallelPlanes.GetAround(plane))
    if (!other->_Removed && !m_Known.contains(other)) parallel.push_back(other);
  m_HasFoundParallelPlanes |= !parallel.empty();
  return parallel;
}

constexpr int kNbIterations = 1000;

// Sequences may run on from pipe to pipe through a whole rack. A few of their points tell that.
bool IsHopeless(const CloudDetection& run, std::span<const int> points) {
  constexpr std::size_t kSampleSize = 2000;
  constexpr double kHopeless = 50;  // percent
  if (points.size() < 2 * kSampleSize) return false;
  OrientedPoints sample;
  sample.Append(run, TakeEvery(points.size() / kSampleSize, points));
  CylinderValues cylinder;
  FitLeastSquareCylinder(run, sample, cylinder);
  return RefineCylinder(run, sample.positions, kNbIterations, cylinder) < kHopeless;
}

// The cylinder of planes that follow one another, when so many of their points lie on it, in percent.
std::optional<CylinderValues> FitSequence(const CloudDetection& run,
                                          std::span<AbstractPrimitive* const> sequence,
                                          bool hasParallelPlanes, double accepted) {
  constexpr double kWorthRefining = 20;
  const std::vector<int> all = GetPoints(sequence);
  if (IsFlat(run, GetPositions(run, all)) || IsHopeless(run, all)) return std::nullopt;
  OrientedPoints points;
  points.Append(run, all);
  CylinderValues cylinder;
  const bool isFitted = FitLeastSquareCylinder(run, points, cylinder);
  if (!hasParallelPlanes &&
      ((!As<PlanePrimitive>(sequence.front())->_IsLeftOver &&
        std::ssize(points.positions) < run._ParamSizeOfNeighborhood) ||
       !isFitted || GetWelcomePercentage(run, points.positions, cylinder) <= kWorthRefining))
    return std::nullopt;
  if (RefineCylinder(run, points.positions, kNbIterations, cylinder) < accepted ||
      !HasSoughtRadius(run, cylinder.radius) || AreRatherOfBall(points.positions, cylinder))
    return std::nullopt;
  return cylinder;
}

// The cylinder of a sequence, which loses the planes that lie off it. Through a bend a sequence runs on into
// the next pipe: then its first half still lies on one, or half of that.
std::optional<CylinderValues> FindTube(const CloudDetection& run, std::vector<AbstractPrimitive*>& sequence,
                                       bool hasParallelPlanes) {
  constexpr double kAccepted = 75, kFitting = 90;  // percent
  constexpr std::size_t kFewest = 3;
  if (const auto cylinder = FitSequence(run, sequence, hasParallelPlanes, kAccepted)) return cylinder;
  for (std::size_t size = sequence.size() / 2; size >= kFewest; size /= 2) {
    const auto start = FitSequence(run, std::span(sequence).first(size), hasParallelPlanes, kFitting);
    if (!start) continue;
    const auto isOff = [&](const AbstractPrimitive* plane) {
      return GetWelcomePercentage(run, GetPositions(run, plane->_Content), *start) < kFitting;
    };
    sequence.erase(
        std::remove_if(sequence.begin() + static_cast<std::ptrdiff_t>(size), sequence.end(), isOff),
        sequence.end());
    return FitSequence(run, sequence, hasParallelPlanes, kFitting).value_or(*start);
  }
  return std::nullopt;
}

}  // namespace

void DetectCylinderWithRansacBqv(CloudDetection& run) {
  const StepTimer timer("DetectCylinderWithRansacBqv : ");
  ParallelPlanes parallelPlanes(run);
  for (PlanePrimitive* seed : run._Primitives.GetAll<PlanePrimitive>()) {
    if (seed->_Removed) continue;
    SequenceSearch search(run, parallelPlanes);
    std::vector<AbstractPrimitive*> sequence = search.FindASequenceOfPlane(*seed);
    if (sequence.size() < 2) continue;
    const auto cylinder = FindTube(run, sequence, search.HasFoundParallelPlanes());
    if (!cylinder) continue;
    auto& tube = run._Primitives.Insert(std::make_unique<TubePrimitive>());
    tube._State = AbstractPrimitive::TUBE_OF_PLANES;
    TakeOver(run, tube, sequence);
    SetGeometry(run, tube, *cylinder);
  }
}
