/*
 * Stores the planes and the owner of each point in SetFirstPlanes, so that GiveBackToPlanes can
 * later restore them, except for points that tubes own by then, and fit each plane to what it has
 * left.
 */
#include "cloud_primitives/first_planes.h"

#include "cloud_primitives/region_fits.h"
#include "system/parallel.h"

void SetFirstPlanes(CloudDetection& run) {
  run._TabOfFirstPrimitives = run._Primitives.GetAll<PlanePrimitive>();
  for (std::size_t i = 0; i < run._TabOfFirstPrimitives.size(); ++i)
    run._TabOfFirstPrimitives[i]->_Index = static_cast<int>(i);
  run._FirstOwners = run._PrimitivesInv;
}

void GiveBackToPlanes(CloudDetection& run) {
  const std::vector<PlanePrimitive*> planes = run._Primitives.GetAll<PlanePrimitive>();
  for (PlanePrimitive* plane : planes) plane->_Content.clear();
  for (int point = 0; point < run.NbOfVertices(); ++point) {
    AbstractPrimitive*& owner = run._PrimitivesInv[point];
    if (As<TubePrimitive>(owner)) continue;
    // A point without a first owner becomes free here, even if a later plane held it.
    owner = run._FirstOwners[point];
    if (owner) owner->_Content.push_back(point);
  }
  // The stored owners do not know planes made since, so these come out empty.
  for (PlanePrimitive* plane : planes)
    if (plane->_Content.empty()) RemovePrimitive(run, *plane);
  VRKParallelFor(0, static_cast<int>(run._TabOfFirstPrimitives.size()), [&](int i) {
    PlanePrimitive& plane = *run._TabOfFirstPrimitives[i];
    if (plane._Content.empty()) return;
    plane._Removed = false;
    plane._State = AbstractPrimitive::FIRST_PLANE;
    PlaneValues fitted;
    // When the fit fails, the plane keeps its former values.
    if (FitLeastSquarePlaneGeneral(GetPositions(run, plane._Content), fitted)) plane._Plane = fitted;
  });
}
