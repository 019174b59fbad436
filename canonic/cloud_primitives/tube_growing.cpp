#include "cloud_primitives/tube_growing.h"

#include <algorithm>

#include "cloud_primitives/adjacency.h"
#include "cloud_primitives/bend_pieces.h"
#include "cloud_primitives/joining.h"
#include "cloud_primitives/region_growing.h"
#include "system/output.h"

namespace {

constexpr std::size_t kFewest = 11;

// Grows a first region round the seed and fits a cylinder to it.
bool GrowFirstRegion(CloudDetection& run, int seed, std::vector<int>& region, CylinderValues& cylinder) {
  const double radius =
      run._ParamMinRadius + DrawUniform(run._Random) * (run._ParamMaxRadius - run._ParamMinRadius);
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
  cylinder = *refined;
  return GrowForm(run, region, cylinder, false);
}

// The points near the cylinder between the ends of the region.
std::vector<int> FindPointsAbreast(const CloudDetection& run, std::span<const int> region,
                                   const CylinderValues& cylinder) {
  constexpr double kReach = 3;  // tolerances
  const double reach = kReach * run._ParamToleranceOnVertices;
  const AxialExtent extent = GetAxialExtent(run, region, cylinder);
  const VRKMathPoint centre = cylinder.point + (extent.low + extent.high) / 2 * cylinder.axis;
  std::vector<int> around;
  run._Tree->FindNeighborsInSphere(centre, std::hypot(cylinder.radius + reach, extent.GetLength() / 2),
                                   around);
  std::erase_if(around, [&](int point) {
    const double place = GetPlaceAlong(run, point, cylinder);
    return place < extent.low || place > extent.high || GetDistance(cylinder, run._Points[point]) > reach;
  });
  return around;
}

// Strips of walls lie on the cylinder that touches them, too, but the walls go on outside it; clutter goes on
// to both sides. Normals would tell less: where a scanner's points lie dense in one direction only, they are
// all but arbitrary.
bool StandsOut(const CloudDetection& run, std::span<const int> region, const CylinderValues& cylinder,
               std::span<const int> abreast) {
  constexpr double kMostBeside = 0.3;  // on either side, for each point of the region: a pipe may sag
  const double most = kMostBeside * static_cast<double>(region.size());
  double nbOutside = 0, nbInside = 0;
  for (const int point : abreast)
    if (!IsWelcome(run, point, cylinder))
      ++(GetHeight(cylinder, run._Points[point]) > 0 ? nbOutside : nbInside);
  return nbOutside < most && nbInside < most;
}

bool IsTube(const CloudDetection& run, std::span<const int> region, const CylinderValues& cylinder) {
  constexpr double kShortest = 2;  // in radii
  return GetAxialExtent(run, region, cylinder).GetLength() > kShortest * cylinder.radius &&
         ComputeVertexError(run, region, cylinder) < run._ParamToleranceOnVertices &&
         !AreRatherOfBall(GetPositions(run, region), cylinder);
}

// Adds the free points of the tube that the growth could not reach.
void Complete(CloudDetection& run, std::vector<int>& region, const CylinderValues& cylinder,
              std::span<const int> abreast) {
  constexpr std::uint8_t kTaken = CloudDetection::TAG_SEEDED | CloudDetection::TAG_ASSIGNED;
  for (const int point : abreast) {
    if ((run._Tags[point] & CloudDetection::TAG_ASSIGNED) || !IsWelcome(run, point, cylinder)) continue;
    run._Tags[point] |= kTaken;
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
    // Also a region that turns out to be no tube is not looked at again.
    for (const int point : region)
      run._Tags[point] |= CloudDetection::TAG_SEEDED | CloudDetection::TAG_ASSIGNED;
    if (!HasSoughtRadius(run, cylinder.radius)) continue;
    for (const int point : CutTails(run, region, cylinder)) run._Tags[point] = 0;
    if (!IsTube(run, region, cylinder) || IsPieceOfBend(run, region, cylinder)) continue;
    const std::vector<int> abreast = FindPointsAbreast(run, region, cylinder);
    if (!StandsOut(run, region, cylinder, abreast)) continue;
    cylinder = Refit(run, region, cylinder);
    Complete(run, region, cylinder, abreast);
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
  constexpr double kLargestAngle = 5 / VRKRadianToDegree;
  constexpr double kLargestDifference = 0.15;  // of the radii, relative
  const double radiusA = a._Cylinder.radius, radiusB = b._Cylinder.radius;
  return std::abs(Dot(a._Cylinder.axis, b._Cylinder.axis)) > std::cos(kLargestAngle) &&
         std::abs(radiusA - radiusB) / std::min(radiusA, radiusB) < kLargestDifference && AreCoaxial(a, b);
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
