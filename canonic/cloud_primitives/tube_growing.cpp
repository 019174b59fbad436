#include "cloud_primitives/tube_growing.h"

#include <algorithm>

#include "cloud_primitives/adjacency.h"
#include "cloud_primitives/bend_pieces.h"
#include "cloud_primitives/joining.h"
#include "cloud_primitives/region_growing.h"
#include "cloud_primitives/tube_checks.h"
#include "system/output.h"

namespace {

constexpr std::size_t kFewest = 11;

// Grows a first region round the seed and fits a cylinder to it.
bool GrowFirstRegion(CloudDetection& run, int seed, std::vector<int>& region, CylinderValues& cylinder) {
  const double radius =
      run._ParamMinRadius * std::pow(run._ParamMaxRadius / run._ParamMinRadius, DrawUniform(run._Random));
  std::vector<int> patch, others;
  GrowPatchGivenRadius(run, seed, radius, patch);
  if (patch.size() < kFewest) return false;
  OrientedPoints points;
  points.Append(run, patch);
  if (!FitLeastSquareCylinder(run, points, cylinder)) return false;
  Match(run, patch, cylinder, region, others);
  return region.size() >= kFewest && GrowForm(run, region, cylinder, true) &&
         HasSoughtRadius(run, cylinder.radius);
}

// Fits the cylinder again to the middle of the region, away from what the pipe is joined to, and lets that
// part grow over it.
bool GrowFromMiddle(CloudDetection& run, std::vector<int>& region, CylinderValues& cylinder) {
  constexpr double kLengthShare = 0.7, kShortest = 2;  // in radii
  constexpr double kFirst = 0.15, kLast = 0.85;
  const AxialExtent extent = GetAxialExtent(run, region, cylinder);
  if (kLengthShare * extent.GetLength() <= kShortest * cylinder.radius) return false;
  std::erase_if(region, [&](int point) {
    const double share = (GetPlaceAlong(run, point, cylinder) - extent.low) / extent.GetLength();
    return !(share > kFirst && share < kLast);
  });
  if (region.size() < kFewest) return false;
  const auto refined = FitCylinder(FitPoints(GetPositions(run, region)), cylinder);
  if (!refined) return false;
  cylinder = Straighten(run, region, *refined);
  return GrowForm(run, region, cylinder, false);
}

// Adds the free points of the tube that the growth could not reach.
void Complete(CloudDetection& run, std::vector<int>& region, const CylinderValues& cylinder) {
  for (const int point : region) run._Tags[point] |= CloudDetection::TAG_ASSIGNED;
  for (const int point : FindPointsAbreast(run, region, cylinder)) {
    if ((run._Tags[point] & CloudDetection::TAG_ASSIGNED) || !IsWelcome(run, point, cylinder)) continue;
    region.push_back(point);
  }
}

// Gives the number of tubes found.
int GrowTubes(CloudDetection& run) {
  int nbTubes = 0;
  SeedPool pool(run);
  std::vector<int> region;
  while (const auto seed = pool.Draw(run._Random)) {
    if (run._Tags[*seed] & CloudDetection::TAG_SEEDED) continue;
    CylinderValues cylinder;
    if (!GrowFirstRegion(run, *seed, region, cylinder) || !GrowFromMiddle(run, region, cylinder)) continue;
    CutTails(run, region, cylinder);
    cylinder = Refit(run, region, cylinder);
    if (!IsTube(run, region, cylinder)) {
      for (const int point : region) run._Tags[point] |= CloudDetection::TAG_SEEDED;
      continue;
    }
    Complete(run, region, cylinder);
    auto& tube = run._Primitives.Insert(std::make_unique<TubePrimitive>());
    tube._State = AbstractPrimitive::TUBE_OF_PLANES;
    SetGrownContent(run, tube, region);
    SetGeometry(run, tube, cylinder);
    ++nbTubes;
  }
  return nbTubes;
}

}  // namespace

void DetectCylindersWithGrowingRegion(CloudDetection& run) {
  // A few seeds use up a whole pipe, and all of them may have drawn a radius that reached what lies beside
  // it.
  while (GrowTubes(run) > 0)
    for (std::uint8_t& tags : run._Tags)
      if (!(tags & CloudDetection::TAG_ASSIGNED)) tags = 0;
}

namespace {

bool IsOneTube(const TubePrimitive& a, const TubePrimitive& b) {
  constexpr double kLargestAngle = 5;
  constexpr double kLargestDifference = 0.15;  // of the radii, relative
  const double radiusA = a._Cylinder.radius, radiusB = b._Cylinder.radius;
  return std::abs(radiusA - radiusB) / std::min(radiusA, radiusB) < kLargestDifference &&
         AreCoaxial(a, b, kLargestAngle);
}

}  // namespace

void MergeBrokenPrimitives(CloudDetection& run) {
  VRKHVMOutput::GetOut() << "Merging broken tubes...\n";
  const auto neighborsOf = [&](const AbstractPrimitive& primitive) {
    const std::vector<AbstractPrimitive*> neighbors = GetNeighbors(primitive);
    return neighbors.empty() ? compute_the_nearest_neighbors_by_distance(run, primitive) : neighbors;
  };
  JoinTubes(run, neighborsOf, IsOneTube);
}
