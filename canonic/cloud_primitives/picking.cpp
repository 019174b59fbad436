#include "cloud_primitives/picking.h"

#include "cloud_primitives/region_fits.h"
#include "kernels/form_distances.h"

std::optional<PickedForm> PickPlane(CloudDetection& run, int seed) {
  const auto* owner = As<PlanePrimitive>(run._PrimitivesInv[seed]);
  if (!owner) return std::nullopt;
  PlaneValues plane;
  FitLeastSquarePlaneGeneral(GetPositions(run, owner->_Content), plane);
  plane.normal = run._Constraints.planeNormal.value_or(owner->_Plane.normal).Normalized();

  PickedForm picked;
  picked.form.SetPlane(plane.origin, plane.normal);
  auto& [distances, farthest, farthestPoint] = run._Pick;
  double sum = 0;
  for (const int point : owner->_Content) {
    const double distance = DistanceToPlane(run._Points[point], plane.origin, plane.normal);
    if (distance >= run._ParamToleranceOnVertices) continue;
    picked.points.push_back(point);
    sum += distance;
    if (distance <= distances.largest) continue;
    distances.largest = distance;
    farthest = static_cast<int>(picked.points.size());
    farthestPoint = run._Points[point];
  }
  // An imposed normal that does not suit the plane leaves a strip of it.
  if (run._Constraints.planeNormal && 2 * picked.points.size() < owner->_Content.size()) {
    run._Pick = {};
    return std::nullopt;
  }
  if (!picked.points.empty()) {
    distances.mean = sum / static_cast<double>(picked.points.size());
    distances.within = 100;
  }
  return picked;
}
