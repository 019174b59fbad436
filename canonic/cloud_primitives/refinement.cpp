/*
 * Moves points between primitives of one kind and the free points, one step along the neighbour
 * graph, without fitting the forms again. Each pass first works out the new owners in
 * _PrimitivesInv and then rebuilds the contents from them, so that both tell the same. Tubes also
 * get new ends, which depend on the rebuilt contents.
 */
#include "cloud_primitives/refinement.h"

#include "cloud_primitives/region_fits.h"
#include "cloud_primitives/step_timer.h"
#include "system/parallel.h"

namespace {

const PlaneValues& GetValues(const PlanePrimitive& plane) {
  return plane._Plane;
}
const CylinderValues& GetValues(const TubePrimitive& tube) {
  return tube._Cylinder;
}
const SphereValues& GetValues(const SpherePrimitive& sphere) {
  return sphere._Sphere;
}

// A free point that lies on several primitives goes to that of its neighbour with the highest number.
template <class Primitive>
AbstractPrimitive* FindOwner(const CloudDetection& run, int point) {
  AbstractPrimitive* owner = run._PrimitivesInv[point];
  // Points of other kinds are left as they are, so the kinds do not take points from each other
  // here.
  if (owner && !As<Primitive>(owner)) return owner;
  AbstractPrimitive* found = nullptr;
  int last = -1;
  for (const int neighbor : run._Graph->GetNeighbors(point)) {
    const auto* primitive = As<Primitive>(run._PrimitivesInv[neighbor]);
    if (!primitive) continue;
    // Any neighbour on a primitive of this kind is enough, even on another one than the owner.
    // Without such a neighbour the loop runs out and the point becomes free.
    if (owner) return owner;
    if (neighbor > last &&
        GetDistance(GetValues(*primitive), run._Points[point]) <= run._ParamToleranceOnVertices) {
      last = neighbor;
      found = run._PrimitivesInv[neighbor];
    }
  }
  return found;
}

template <class Primitive>
void ReassignPoints(CloudDetection& run) {
  // A separate list, so that all threads read the old owners: the result depends neither on their
  // order nor on points reassigned in the same pass.
  std::vector<AbstractPrimitive*> owners(run._Points.size());
  VRKParallelFor(0, run.NbOfVertices(), [&](int point) { owners[point] = FindOwner<Primitive>(run, point); });
  run._PrimitivesInv = std::move(owners);
}

template <class IsRebuilt>
void RebuildContents(CloudDetection& run, const IsRebuilt& isRebuilt) {
  for (AbstractPrimitive* primitive : run._Primitives.Get())
    if (isRebuilt(*primitive)) primitive->_Content.clear();
  for (int point = 0; point < run.NbOfVertices(); ++point) {
    AbstractPrimitive* owner = run._PrimitivesInv[point];
    if (owner && isRebuilt(*owner)) owner->_Content.push_back(point);
  }
}

}  // namespace

void NewRefinePlanes(CloudDetection& run) {
  ReassignPoints<PlanePrimitive>(run);
  // Only free points and those of planes can have changed hands, so the other contents keep their
  // order.
  RebuildContents(run, [](const AbstractPrimitive& p) { return p.GetType() == AbstractPrimitive::PLANE; });
}

void RefineCylinders(CloudDetection& run) {
  const StepTimer timer("RefineCylinders  : ");
  ReassignPoints<TubePrimitive>(run);
  RebuildContents(run, [](const AbstractPrimitive&) { return true; });
  for (TubePrimitive* tube : run._Primitives.GetAll<TubePrimitive>())
    SetGeometry(run, *tube, tube->_Cylinder);
}

void RefineSpheres(CloudDetection& run) {
  const StepTimer timer("RefineSpheres : ");
  ReassignPoints<SpherePrimitive>(run);
  RebuildContents(run, [](const AbstractPrimitive&) { return true; });
}
