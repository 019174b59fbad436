/*
 * Finds the plane around a picked point, starting from planes detected before. PickPlane chooses a
 * starting plane, fixes its position and normal, spreads over left-over points nearby, drops what
 * lies off the plane and measures the rest. The primitives themselves are left as they are: the
 * points are gathered in a copy, and only the statistics of the pick are written to the run.
 */
#include "cloud_primitives/picking.h"

#include <algorithm>

#include "cloud_primitives/plane_detection.h"
#include "cloud_primitives/region_fits.h"

PlanePrimitive* FindPlaneUnder(CloudDetection& run, int seed) {
  auto* owner = As<PlanePrimitive>(run._PrimitivesInv[seed]);
  if (owner && !owner->_IsLeftOver) return owner;
  // Starts from the small left-over plane that owns the seed, or from null if the seed is free or
  // belongs to another kind of primitive. A neighbour's plane must be strictly larger to replace
  // it.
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
    // Spreads only from points with at least half of their neighbours on the form: 5 of 10 are
    // enough, 4 are not. This stops the growth from leaking along a line where another surface
    // crosses.
    if (2 * std::count_if(neighbors.begin(), neighbors.end(), isOnForm) < std::ssize(neighbors)) continue;
    for (const int neighbor : neighbors) {
      if (isKnown[neighbor] || !isLeftOver(neighbor) || !isOnForm(neighbor)) continue;
      isKnown[neighbor] = true;
      points.push_back(neighbor);
    }
  }
}

namespace {

// Of the points of a plane, whose places count from 1.
PickStatistics Measure(const CloudDetection& run, std::span<const int> points, const PlaneValues& plane) {
  PickStatistics pick;
  std::size_t nbWithin = 0;
  for (std::size_t i = 0; i < points.size(); ++i) {
    const VRKMathPoint& point = run._Points[points[i]];
    const double distance = GetDistance(plane, point);
    pick.distances.mean += distance;
    nbWithin += distance <= run._ParamToleranceOnVertices;
    // Among equally far points the first one stays.
    if (distance <= pick.distances.largest) continue;
    pick.distances.largest = distance;
    pick.farthest = static_cast<int>(i) + 1;
    pick.farthestPoint = point;
  }
  const double count = static_cast<double>(points.size());
  // Needs at least one point; PickPlane sees to that by refusing lists without the seed. As a
  // percentage, 45 points within tolerance out of 50 give 90.
  pick.distances.mean /= count;
  pick.distances.within = 100 * static_cast<double>(nbWithin) / count;
  return pick;
}

}  // namespace

std::optional<PickedForm> PickPlane(CloudDetection& run, int seed) {
  const PlanePrimitive* owner = FindPlaneUnder(run, seed);
  if (!owner || FacesUnwantedWay(run, owner->_Plane)) return std::nullopt;
  const auto& imposedNormal = run._Constraints.planeNormal;
  PlaneValues plane;
  const bool isFlat = FitLeastSquarePlaneGeneral(GetPositions(run, owner->_Content), plane);
  // The fit supplies the position and tells whether the points are flat; its normal gives way to
  // the imposed one or to that of the starting plane.
  plane.normal = imposedNormal.value_or(owner->_Plane.normal).Normalized();
  const auto isOnPlane = [&](int point) {
    return GetDistance(plane, run._Points[point]) < run._ParamToleranceOnVertices;
  };
  std::vector<int> points = owner->_Content;
  AddLeftOverPoints(run, isOnPlane, points);
  const std::size_t nbAll = points.size();
  // The points added above all passed this test, so what goes here comes from the starting plane.
  // Of 100 points in all, 50 must remain.
  std::erase_if(points, [&](int point) { return !isOnPlane(point); });
  // First planes that only the normals hold together may be bent or mere clutter, and an imposed normal that
  // does not suit leaves a strip of the plane.
  if (!isFlat || 2 * points.size() < nbAll || std::find(points.begin(), points.end(), seed) == points.end())
    return std::nullopt;

  PlaneValues straight = plane;
  if (run._HorizontalOrVerticalOnly && !MakeHorizontalOrVertical(straight)) return std::nullopt;
  // An imposed normal is kept as given, and straightening then only serves as a test. Otherwise
  // the straightened plane is returned and measured, though the points were chosen with the plane
  // before, so fewer than all may be within tolerance.
  const PlaneValues& found = run._HorizontalOrVerticalOnly && !imposedNormal ? straight : plane;
  run._Pick = Measure(run, points, found);
  return PickedForm{found, std::move(points)};
}
