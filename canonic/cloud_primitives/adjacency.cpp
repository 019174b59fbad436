/*
 * Tells which primitives lie beside each other and renews the _Neighbors sets that record it.
 * Neighbours come from the graph or, where a caller allows it, from the owners of the points in a
 * sphere around the primitive. Each renewal ends in ReplaceNeighbors, which also enters the
 * primitive with those it has found. The search by distance reads _Tree and _PrimitivesInv, so
 * both must be up to date before it.
 */
#include "cloud_primitives/adjacency.h"

#include <algorithm>

#include "cloud_primitives/region_fits.h"
#include "cloud_primitives/region_growing.h"
#include "mesh_tools/facet_sets.h"
#include "system/parallel.h"

SphereValues GetSurroundings(const CloudDetection& run, const AbstractPrimitive& primitive) {
  const std::vector<VRKMathPoint> points = GetPositions(run, primitive._Content);
  // The mean lies inside the box, so the sphere holds the whole primitive: a box of 3 by 4 by 0
  // gives a radius of 5.
  return {GetMeanPoint(points), GetBoxOfPoints(points).GetDiagonal()};
}

std::vector<AbstractPrimitive*> FindPrimitivesAround(const CloudDetection& run,
                                                     const AbstractPrimitive& primitive) {
  std::vector<AbstractPrimitive*> neighbors;
  if (primitive._Content.empty()) return neighbors;
  const SphereValues surroundings = GetSurroundings(run, primitive);
  std::vector<int> around;
  run._Tree->FindNeighborsInSphere(surroundings.centre, surroundings.radius, around);

  AbstractPrimitive::Set known;
  const AbstractPrimitive* last = &primitive;  // most points have the owner of the one before
  for (const int point : around) {
    AbstractPrimitive* owner = run._PrimitivesInv[point];
    // For owners A, A, none, A, B the second A is stopped by last, the third only by known, and
    // the result is A, B. The vector keeps the order of the tree, which the set would lose.
    if (owner && owner != last && owner != &primitive && known.insert(owner).second)
      neighbors.push_back(owner);
    last = owner;
  }
  return neighbors;
}

bool SearchesByDistance(const CloudDetection& run) {
  constexpr int kFirstVersion = 2;
  return run._Version >= kFirstVersion;
}

std::vector<AbstractPrimitive*> compute_the_nearest_neighbors_by_distance(
    const CloudDetection& run, const AbstractPrimitive& primitive) {
  if (!SearchesByDistance(run)) return {};
  return FindPrimitivesAround(run, primitive);
}

namespace {

// Whether the other tube lies in the room of this one: a patch of its wall has its axis anywhere there.
bool Surrounds(const TubePrimitive& tube, const TubePrimitive& other) {
  constexpr double kReach = 1.5;  // radii
  const auto& [point, axis, radius] = tube._Cylinder;
  // The axis may run from either end to the other, hence the sorting.
  const auto [low, high] = std::minmax({Dot(tube._End1 - point, axis), Dot(tube._End2 - point, axis)});
  const VRKMathVector toOther = Lerp(other._End1, other._End2, 0.5) - point;
  const double place = Dot(toOther, axis);
  // Only the middle of the other tube counts, not its direction or radius. With a radius of 100 it
  // may lie up to 150 off the axis, so the answer can differ when the tubes are swapped.
  return place > low && place < high && Cross(toOther, axis).Norm() < kReach * radius;
}

}  // namespace

std::vector<AbstractPrimitive*> FindPiecesAround(const CloudDetection& run, const TubePrimitive& tube) {
  std::vector<AbstractPrimitive*> pieces = GetNeighbors(tube);
  for (TubePrimitive* other : run._Primitives.GetAll<TubePrimitive>())
    if (other != &tube && !tube._Neighbors.contains(other) &&
        (AreAbreast(tube, *other) || Surrounds(tube, *other)))
      pieces.push_back(other);
  return pieces;
}

namespace {

AbstractPrimitive::Set FindNeighbors(const CloudDetection& run, const AbstractPrimitive& primitive) {
  auto neighbors = GetAdjacentPrimitives(run, primitive._Content, &primitive);
  if (neighbors.empty()) {
    const auto byDistance = compute_the_nearest_neighbors_by_distance(run, primitive);
    neighbors.insert(byDistance.begin(), byDistance.end());
  }
  return neighbors;
}

void ReplaceNeighbors(AbstractPrimitive& primitive, AbstractPrimitive::Set neighbors) {
  // Former neighbours that are not in the new set still hold this primitive; a caller that minds
  // must erase it there first.
  primitive._Neighbors = std::move(neighbors);
  for (AbstractPrimitive* neighbor : primitive._Neighbors) neighbor->_Neighbors.insert(&primitive);
}

// The new sets are found in parallel, and put in their places one after the other: a primitive whose set is
// replaced later may forget what an earlier one has entered there.
template <class Primitive, class Find>
void RenewNeighbors(const std::vector<Primitive*>& primitives, const Find& find) {
  std::vector<AbstractPrimitive::Set> neighbors(primitives.size());
  // Each call writes only the element of its own index, so no lock is needed.
  VRKParallelFor(0, static_cast<int>(primitives.size()), [&](int i) { neighbors[i] = find(*primitives[i]); });
  // If only A finds B, B keeps A when B comes first in the list, but loses it when A does.
  for (std::size_t i = 0; i < primitives.size(); ++i)
    ReplaceNeighbors(*primitives[i], std::move(neighbors[i]));
}

void RenewFromGraph(const CloudDetection& run, const std::vector<AbstractPrimitive*>& primitives) {
  RenewNeighbors(primitives, [&](const AbstractPrimitive& primitive) {
    return GetAdjacentPrimitives(run, primitive._Content, &primitive);
  });
}

}  // namespace

void UpdateNeighbors(const CloudDetection& run, AbstractPrimitive& primitive) {
  ReplaceNeighbors(primitive, FindNeighbors(run, primitive));
}

void update_planar_topology(CloudDetection& run) {
  std::vector<PlanePrimitive*> planes;
  for (PlanePrimitive* plane : run._TabOfFirstPrimitives)
    if (plane->_State != AbstractPrimitive::EXCLUDED) planes.push_back(plane);
  RenewNeighbors(planes, [&](const AbstractPrimitive& plane) { return FindNeighbors(run, plane); });
}

void update_topology(CloudDetection& run) {
  run._Primitives.SortPrimitivesByDecreasingSize();
  std::vector<AbstractPrimitive*> changed = run._Primitives.Get();
  std::erase_if(changed, [](const AbstractPrimitive* primitive) { return !primitive->_Changed; });
  for (AbstractPrimitive* primitive : changed) {
    primitive->_Changed = false;
    // Must precede the renewal, which only adds to the sets of others: an unchanged neighbour that
    // is no longer touched would keep the entry.
    for (AbstractPrimitive* neighbor : primitive->_Neighbors) neighbor->_Neighbors.erase(primitive);
  }
  RenewFromGraph(run, changed);
}

void KeepTouchingNeighbors(CloudDetection& run) {
  // As every set is replaced, neighbours at a distance vanish without being erased one by one.
  RenewFromGraph(run, run._Primitives.Get());
}
