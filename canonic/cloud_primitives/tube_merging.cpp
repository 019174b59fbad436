#include <algorithm>
#include <map>

#include "cloud_primitives/adjacency.h"
#include "cloud_primitives/region_fits.h"
#include "cloud_primitives/tubes_from_planes.h"

namespace {

// What a tube has had to do with in one sequence of passes: the neighbour that it absorbed, or the first one
// that gave it nothing.
using PairMap = std::map<const AbstractPrimitive*, const AbstractPrimitive*>;

bool IsCandidate(const AbstractPrimitive& primitive) {
  return primitive.GetType() == AbstractPrimitive::TUBE &&
         primitive._State == AbstractPrimitive::TUBE_OF_PLANES && !primitive._Content.empty();
}
bool IsLarge(const CloudDetection& run, const std::vector<int>& points) {
  return std::ssize(points) >= run._ParamSizeOfNeighborhood;
}

void Exclude(AbstractPrimitive& primitive) {
  primitive._State = AbstractPrimitive::EXCLUDED;
}

// The points of two tubes parted by a cylinder that may take the place of both.
struct Merge {
  CylinderValues cylinder;
  std::vector<int> matching, others;
};

// Whether the smaller tube belongs to the larger one: on the larger one's cylinder, or on a new one whose
// radius agrees with the mean distance of the points from the common axis. These tubes are still strips of
// their pipes, whose own axes say little: the points decide, not AreCoaxial. Looks at every so many points,
// of which this share of what all must fulfil is enough.
bool FindMerge(const CloudDetection& run, const TubePrimitive& tube, const TubePrimitive& neighbor,
               std::size_t step, double enough, Merge& merge) {
  constexpr double kParallel = 20;
  constexpr double kMostPoints = 0.9, kMostOthers = 0.75, kHalf = 0.5;
  std::vector<int> all = TakeEvery(step, tube._Content);
  const double nbOwn = static_cast<double>(all.size());
  const std::vector<int> further = TakeEvery(step, neighbor._Content);
  const double nbFurther = static_cast<double>(further.size());
  all.insert(all.end(), further.begin(), further.end());

  merge.cylinder = tube._Cylinder;
  Match(run, all, merge.cylinder, merge.matching, merge.others);
  if (static_cast<double>(merge.matching.size()) > enough * kMostPoints * (nbOwn + nbFurther) &&
      static_cast<double>(merge.others.size()) * enough <= kMostOthers * nbFurther)
    return true;

  const double angle = tube._Cylinder.axis.AngleTo(neighbor._Cylinder.axis);
  if (angle >= kParallel && angle <= 180 - kParallel) return false;
  const VRKMathVector sum = angle < kParallel ? tube._Cylinder.axis + neighbor._Cylinder.axis
                                              : tube._Cylinder.axis - neighbor._Cylinder.axis;
  const VRKMathVector direction = sum.Normalized();
  const double expected =
      GetMeanDistanceToLine(run, all, Lerp(tube._Cylinder.point, neighbor._Cylinder.point, 0.5), direction);
  if (!HasSoughtRadius(run, expected)) return false;
  OrientedPoints points;
  points.Append(run, all);
  if (!FitLeastSquareCylinder(run, points, merge.cylinder) &&
      !FitLeastSquareCylinderGivenDirection(run, points.positions, direction, merge.cylinder))
    return false;
  if (std::abs(merge.cylinder.radius - expected) * enough >=
      std::max(expected / 10, run._ParamToleranceOnVertices))
    return false;
  Match(run, all, merge.cylinder, merge.matching, merge.others);
  // The larger tube stays whole and gets at least half of the smaller one: two pieces of a bent pipe also
  // have a cylinder between them, which misses most of both.
  return static_cast<double>(merge.matching.size()) > enough * (kMostPoints * nbOwn + kHalf * nbFurther);
}

// Nearly all pairs do not belong together, which a sample tells as well.
bool TryMerge(const CloudDetection& run, const TubePrimitive& tube, const TubePrimitive& neighbor,
              Merge& merge) {
  constexpr std::size_t kSampleSize = 200;  // of the smaller tube
  constexpr double kEnough = 0.8;
  const std::size_t step = std::min(tube._Content.size(), neighbor._Content.size()) / kSampleSize;
  return (step < 2 || FindMerge(run, tube, neighbor, step, kEnough, merge)) &&
         FindMerge(run, tube, neighbor, 1, 1, merge);
}

// What an absorbed tube keeps may be a tube of its own.
void ReviewRest(CloudDetection& run, TubePrimitive& rest) {
  if (!IsLarge(run, rest._Content)) return Exclude(rest);
  OrientedPoints points;
  points.Append(run, rest._Content);
  CylinderValues cylinder;
  if (!FitLeastSquareCylinder(run, points, cylinder)) return Exclude(rest);
  std::vector<int> matching, others;
  Match(run, rest._Content, cylinder, matching, others);
  if (std::ssize(matching) <= run._ParamSizeOfNeighborhood) return;
  auto& tube = run._Primitives.Insert(std::make_unique<TubePrimitive>());
  tube._State = AbstractPrimitive::TUBE_OF_PLANES;
  SetContent(run, tube, std::move(matching));
  SetGeometry(run, tube, cylinder);
  rest._Content = std::move(others);
  Exclude(rest);
}

void Absorb(CloudDetection& run, TubePrimitive& tube, TubePrimitive& neighbor, Merge merge) {
  std::vector<int> rest;
  for (const int point : merge.others) {
    if (run._PrimitivesInv[point] == &neighbor)
      rest.push_back(point);
    else
      run._PrimitivesInv[point] = nullptr;  // the tube's own, off the new cylinder
  }
  SetContent(run, tube, std::move(merge.matching));
  SetGeometry(run, tube, merge.cylinder);
  SetContent(run, neighbor, std::move(rest));
  ReviewRest(run, neighbor);
}

// Neighbours may lie far apart: a pipe that touches nothing has all around it.
bool MayTouch(const TubePrimitive& a, const TubePrimitive& b) {
  const VRKMathVector between = Lerp(b._End1, b._End2, 0.5) - a._Cylinder.point;
  return Cross(between, a._Cylinder.axis).Norm() < 2 * (a._Cylinder.radius + b._Cylinder.radius);
}

// A tube absorbs one neighbour in a sequence of passes, and none in the pass that has cut it down itself.
int merge_between_cylinders(CloudDetection& run, PairMap& pairs) {
  int nbMerged = 0;
  AbstractPrimitive::Set absorbed;
  run._Primitives.SortPrimitivesByDecreasingSize();
  for (TubePrimitive* tube : run._Primitives.GetAll<TubePrimitive>()) {
    if (!IsCandidate(*tube) || !IsLarge(run, tube->_Content) || pairs.contains(tube) ||
        absorbed.contains(tube))
      continue;
    for (AbstractPrimitive* primitive : FindPiecesAround(run, *tube)) {
      auto* neighbor = As<TubePrimitive>(primitive);
      Merge merge;
      if (!neighbor || !IsCandidate(*neighbor) || !MayTouch(*tube, *neighbor) ||
          !TryMerge(run, *tube, *neighbor, merge))
        continue;
      Absorb(run, *tube, *neighbor, std::move(merge));
      pairs[tube] = neighbor;
      absorbed.insert(neighbor);
      ++nbMerged;
      break;
    }
  }
  return nbMerged;
}

// The points that a tube did not take become a plane of their own.
void LeaveRest(CloudDetection& run, AbstractPrimitive& primitive, std::vector<int> rest) {
  constexpr std::size_t kFewest = 5;
  Exclude(primitive);
  SetContent(run, primitive, std::move(rest));
  if (primitive._Content.size() < kFewest) return;
  auto& plane = run._Primitives.Insert(std::make_unique<PlanePrimitive>());
  FitLeastSquarePlaneGeneral(GetPositions(run, primitive._Content), plane._Plane);
  SetContent(run, plane, std::exchange(primitive._Content, {}));
}

int GrowingCylinderRegion(CloudDetection& run, PairMap& pairs) {
  constexpr double kMostSize = 1.1;
  int nbGrown = 0;
  run._Primitives.SortPrimitivesByDecreasingSize();
  for (TubePrimitive* tube : run._Primitives.GetAll<TubePrimitive>()) {
    if (!IsCandidate(*tube) || !IsLarge(run, tube->_Content)) continue;
    const std::size_t formerSize = tube->_Content.size();
    for (AbstractPrimitive* neighbor : GetNeighbors(*tube)) {
      const double limit = std::floor(kMostSize * static_cast<double>(tube->_Content.size()));
      const auto pair = pairs.find(tube);
      if (neighbor->_Content.empty() || static_cast<double>(neighbor->_Content.size()) > limit ||
          (pair != pairs.end() && pair->second == neighbor))
        continue;
      std::vector<int> matching, others;
      Match(run, neighbor->_Content, tube->_Cylinder, matching, others);
      if (matching.empty() || matching.size() < others.size()) {
        pairs.emplace(tube, neighbor);
        continue;
      }
      for (const int point : matching) run._PrimitivesInv[point] = tube;
      tube->_Content.insert(tube->_Content.end(), matching.begin(), matching.end());
      LeaveRest(run, *neighbor, std::move(others));
      ++nbGrown;
    }
    if (tube->_Content.size() == formerSize) continue;
    tube->_Changed = true;
    SetGeometry(run, *tube, tube->_Cylinder);
  }
  return nbGrown;
}

}  // namespace

void merge_step_cylinders(CloudDetection& run) {
  constexpr int kMostCycles = 5, kMostPasses = 5;
  // Gives the number of changes of the first pass.
  const auto repeat = [&](int (*pass)(CloudDetection&, PairMap&)) {
    PairMap pairs;
    int first = 0;
    for (int i = 0; i < kMostPasses; ++i) {
      const int nbChanges = pass(run, pairs);
      update_topology(run);
      if (i == 0) first = nbChanges;
      if (nbChanges == 0) break;
    }
    return first;
  };
  for (int cycle = 0; cycle < kMostCycles; ++cycle) {
    const int nbMerged = repeat(merge_between_cylinders);
    const int nbGrown = repeat(GrowingCylinderRegion);
    if (nbMerged + nbGrown == 0) break;
  }
}
