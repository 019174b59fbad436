#include "cloud_primitives/picking.h"

#include <algorithm>

#include "cloud_primitives/plane_detection.h"
#include "cloud_primitives/region_fits.h"

PlanePrimitive* FindPlaneUnder(CloudDetection& run, int seed) {
  auto* owner = As<PlanePrimitive>(run._PrimitivesInv[seed]);
  if (owner && !owner->_IsLeftOver) return owner;
  PlanePrimitive* largest = owner;
  for (const int point : run._Graph->GetFormerNeighbors(seed)) {
    auto* plane = As<PlanePrimitive>(run._PrimitivesInv[point]);
    if (plane && (!largest || plane->_Content.size() > largest->_Content.size()) &&
        GetDistance(plane->_Plane, run._Points[seed]) < run._ParamToleranceOnVertices)
      largest = plane;
  }
  return largest;
}

void AddLeftOverPoints(const CloudDetection& run, const std::function<bool(int)>& isOnForm,
                       std::vector<int>& points) {
  const auto isLeftOver = [&](int point) {
    const AbstractPrimitive* owner = run._PrimitivesInv[point];
    const auto* plane = As<PlanePrimitive>(owner);
    return !owner || (plane && plane->_IsLeftOver);
  };
  std::vector<char> isKnown(run._Points.size());
  for (const int point : points) isKnown[point] = true;
  for (std::size_t next = 0; next < points.size(); ++next) {
    const auto neighbors = run._Graph->GetNeighbors(points[next]);
    if (2 * std::count_if(neighbors.begin(), neighbors.end(), isOnForm) < std::ssize(neighbors)) continue;
    for (const int neighbor : neighbors) {
      if (isKnown[neighbor] || !isLeftOver(neighbor) || !isOnForm(neighbor)) continue;
      isKnown[neighbor] = true;
      points.push_back(neighbor);
    }
  }
}

std::optional<PickedForm> PickPlane(CloudDetection& run, int seed) {
  const PlanePrimitive* owner = FindPlaneUnder(run, seed);
  if (!owner || FacesUnwantedWay(run, owner->_Plane)) return std::nullopt;
  PlaneValues plane;
  const bool isFlat = FitLeastSquarePlaneGeneral(GetPositions(run, owner->_Content), plane);
  plane.normal = run._Constraints.planeNormal.value_or(owner->_Plane.normal).Normalized();

  const auto getDistance = [&](int point) { return GetDistance(plane, run._Points[point]); };
  std::vector<int> points = owner->_Content;
  AddLeftOverPoints(
      run, [&](int point) { return getDistance(point) < run._ParamToleranceOnVertices; }, points);

  PickedForm picked;
  picked.form = plane;
  auto& [distances, farthest, farthestPoint] = run._Pick;
  double sum = 0;
  for (const int point : points) {
    const double distance = getDistance(point);
    if (distance >= run._ParamToleranceOnVertices) continue;
    picked.points.push_back(point);
    sum += distance;
    if (distance <= distances.largest) continue;
    distances.largest = distance;
    farthest = static_cast<int>(picked.points.size());
    farthestPoint = run._Points[point];
  }
  // First planes that only the normals hold together may be bent or mere clutter, and an imposed normal that
  // does not suit leaves a strip of the plane.
  const bool isPlausible = isFlat && 2 * picked.points.size() >= points.size() &&
                           std::find(picked.points.begin(), picked.points.end(), seed) != picked.points.end();
  if (!isPlausible) {
    run._Pick = {};
    return std::nullopt;
  }
  distances.mean = sum / static_cast<double>(picked.points.size());
  distances.within = 100;
  return picked;
}
