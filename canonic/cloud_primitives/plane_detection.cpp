/*
 * Finds planes in a cloud and tidies them up. The main search draws seeds, grows a region from
 * each and keeps those that hold together as a plane; a second step merges pieces into much larger
 * planes on which they lie. Further searches gather the points still free into small planes or
 * free forms, by the angle between normals alone. All of them add to the primitive list of the
 * run, and they depend on the owners of points being up to date.
 */
#include "cloud_primitives/plane_detection.h"

#include <algorithm>

#include "cloud_primitives/adjacency.h"
#include "cloud_primitives/region_growing.h"
#include "cloud_primitives/step_timer.h"
#include "system/error.h"
#include "system/parallel.h"

void DetectPlanesWithGrowingRegion(CloudDetection& run) {
  constexpr std::size_t kSmallestPatch = 5;
  constexpr std::size_t kLargeRegion = 1000;
  // A growth that starts askew runs across the foot of a ramp. Balls are made of planes that lean.
  const bool startsStraight = run._HorizontalOrVerticalOnly && !(run._SearchMode & CloudDetection::SPHERES);
  const StepTimer timer("DetectPlanesWithGrowingRegion : ");
  SeedPool pool(run);
  std::vector<int> region;
  while (const auto seed = pool.Draw(run._Random)) {
    GrowMinimalPatch(run, *seed, region);
    if (region.size() < kSmallestPatch) continue;
    // The first guess is the plane through the seed with the seed's own normal. Every point of the
    // small patch must suit it before the costlier growth begins.
    PlaneValues plane{run._Points[*seed], run._Normals[*seed]};
    if (startsStraight) MakeHorizontalOrVertical(plane);
    if (!std::all_of(region.begin(), region.end(), [&](int point) { return IsWelcome(run, point, plane); }))
      continue;
    // The growth works on the region and the plane in place, so both are taken over from here, and
    // the region is moved only after its last use.
    if (GrowForm(run, region, plane, true)) {
      auto& primitive = run._Primitives.Insert(std::make_unique<PlanePrimitive>());
      primitive._Plane = plane;
      SetGrownContent(run, primitive, std::move(region));
    } else if (region.size() > kLargeRegion) {
      // Every other seed on a long line of points would grow it whole again, only to fail the same way.
      for (const int point : region) run._Tags[point] |= CloudDetection::TAG_SEEDED;
    }
  }
}

namespace {

bool LiesOn(const CloudDetection& run, const PlanePrimitive& piece, const PlanePrimitive& plane) {
  constexpr double kNearlyAll = 0.9;
  const auto isNear = [&](const VRKMathPoint& p) {
    return GetDistance(plane._Plane, p) < run._ParamToleranceOnVertices;
  };
  // One distance rules out most planes before all points of the piece are gone through. After
  // that, 90 of 100 points must be near.
  if (!isNear(piece._Plane.origin)) return false;
  const auto nbNear = std::count_if(piece._Content.begin(), piece._Content.end(),
                                    [&](int point) { return isNear(run._Points[point]); });
  return static_cast<double>(nbNear) >= kNearlyAll * static_cast<double>(piece._Content.size());
}

// The much larger plane around a piece on which it lies, null when there is none.
PlanePrimitive* FindPlaneAround(const CloudDetection& run, const PlanePrimitive& piece,
                                std::span<PlanePrimitive* const> planes) {
  constexpr std::size_t kMuchLarger = 5;
  std::optional<std::vector<AbstractPrimitive*>> around;
  for (PlanePrimitive* plane : planes) {
    // The planes come sorted by decreasing size, so all that follow are too small as well. For a
    // piece of 40 points the search stops at the first plane with fewer than 200, and thus before
    // the piece itself.
    if (plane->_Content.size() < kMuchLarger * piece._Content.size()) break;
    if (!LiesOn(run, piece, *plane)) continue;
    // Looked up only once a plane has passed the distance test, and then kept for the other
    // planes.
    if (!around) around = FindPrimitivesAround(run, piece);
    if (std::find(around->begin(), around->end(), plane) != around->end()) return plane;
  }
  return nullptr;
}

// Gives the number of pieces taken over.
int JoinPiecesOnce(CloudDetection& run) {
  // FindPlaneAround relies on this order to stop early, and the joining below to go from small to
  // large.
  run._Primitives.SortPrimitivesByDecreasingSize();
  const std::vector<PlanePrimitive*> planes = run._Primitives.GetAll<PlanePrimitive>();
  std::vector<PlanePrimitive*> owners(planes.size());
  // The parallel part only reads the run, and each call writes its own entry. Planes are changed
  // afterwards, one at a time.
  VRKParallelFor(0, static_cast<int>(planes.size()),
                 [&](int i) { owners[i] = FindPlaneAround(run, *planes[i], planes); });
  int nbJoined = 0;
  // With pieces of 10, 60 and 400 points lying in one another, the 10 can go to the 60 before the
  // 60 goes to the 400. An owner always stands earlier in the list, so it is still there when its
  // piece is joined.
  for (std::size_t i = planes.size(); i-- > 0;) {  // the smallest first: its owner may be taken over, too
    if (!owners[i]) continue;
    TakeOver(run, *owners[i], std::array<AbstractPrimitive*, 1>{planes[i]});
    ++nbJoined;
  }
  return nbJoined;
}

}  // namespace

// Sizes change with each round: a plane of 48 points is too small for a piece of 10, but no longer
// so once it has gained one of 9.
void JoinPiecesOfPlanes(CloudDetection& run) {
  while (JoinPiecesOnce(run) > 0) continue;  // a piece may lie among others
}

// The sign of the normal does not matter. With an angle of 10 degrees and unit vectors, mode 0
// refuses planes whose normal is more than 10 degrees off the direction (product below 0.985),
// mode 1 those whose normal is more than 10 degrees off the perpendicular to it (product above
// 0.174). Other modes refuse nothing.
bool FacesUnwantedWay(const CloudDetection& run, const PlaneValues& plane) {
  if (!run._ParamRPBNEnabled) return false;
  const double along = std::abs(Dot(plane.normal, run._RemovalDirection));
  return (run._RemovalMode == 0 && along < std::cos(run._RemovalAngle)) ||
         (run._RemovalMode == 1 && along > std::sin(run._RemovalAngle));
}

namespace {

// Connected points whose normals are parallel to the seed's, either way; somewhat more than twice the size of
// a neighbourhood.
void DetectPatchGivenNormalAngle(const CloudDetection& run, int seed, double angle,
                                 std::vector<char>& isMarked, std::vector<int>& patch) {
  const std::size_t enough = 2 * static_cast<std::size_t>(run._ParamSizeOfNeighborhood);
  const double cosine = std::cos(angle);
  patch.clear();
  std::vector<int> pending;
  const auto take = [&](int point) {
    isMarked[point] = true;
    patch.push_back(point);
    pending.push_back(point);
  };
  take(seed);
  // The size is tested between points, not within a neighbourhood, so the patch may overshoot. For
  // a neighbourhood size of 10, a patch of 20 is still extended by all suitable neighbours of one
  // more point.
  while (!pending.empty() && patch.size() <= enough) {
    const int point = pending.back();
    pending.pop_back();
    for (const int neighbor : run._Graph->GetNeighbors(point))
      if (!isMarked[neighbor] && std::abs(Dot(run._Normals[seed], run._Normals[neighbor])) > cosine)
        take(neighbor);
  }
}

std::vector<char> MarkOwnedPoints(const CloudDetection& run) {
  std::vector<char> isMarked(run._Points.size());
  for (std::size_t i = 0; i < isMarked.size(); ++i) isMarked[i] = run._PrimitivesInv[i] != nullptr;
  return isMarked;
}

// Of the patch round the seed, unless that is smaller than a neighbourhood.
void MakeSmallPlane(CloudDetection& run, int seed, double angle, std::vector<char>& isMarked) {
  std::vector<int> patch;
  DetectPatchGivenNormalAngle(run, seed, angle, isMarked, patch);
  if (std::ssize(patch) < run._ParamSizeOfNeighborhood) {
    // Releases the points for patches from later seeds. If a plane is made, its marks stay, so the
    // array keeps matching the owners without being rebuilt.
    for (const int point : patch) isMarked[point] = false;
    return;
  }
  auto& plane = run._Primitives.Insert(std::make_unique<PlanePrimitive>());
  plane._IsLeftOver = true;
  // Must come before the patch is moved into the plane.
  FitLeastSquarePlaneGeneral(GetPositions(run, patch), plane._Plane);
  SetGrownContent(run, plane, std::move(patch));
}

}  // namespace

// Goes through the points in order, without random draws, and shares one array of marks among all
// seeds, so that each patch keeps off the planes made before it.
void DetectPlanesWithNormalsPropagation(CloudDetection& run) {
  std::vector<char> isMarked = MarkOwnedPoints(run);
  for (int seed = 0; seed < run.NbOfVertices(); ++seed)
    if (!isMarked[seed]) MakeSmallPlane(run, seed, run._ToleranceOnNormals, isMarked);
}

void DetectPlaneRoundNamedPoint(CloudDetection& run) {
  constexpr double kWideAngle = VRKPI / 3;
  // The option holds a point number that counts from 1; 0 becomes -1 and makes no plane. A point
  // that already has an owner is left alone too.
  const int seed = run._Option - 1;
  if (seed < 0 || seed >= run.NbOfVertices() || run._PrimitivesInv[seed]) return;
  std::vector<char> isMarked = MarkOwnedPoints(run);
  // At 60 degrees the product of unit normals need only exceed 0.5, so even a rough surrounding
  // can yield a plane.
  MakeSmallPlane(run, seed, kWideAngle, isMarked);
}

void DetectFreeFormWithGrowingRegion(CloudDetection& run) {
  SeedPool pool(run);
  std::vector<int> patch;
  while (const auto seed = pool.Draw(run._Random)) {
    GrowPatchGivenNormalAngle(run, *seed, run._FreeFormAngle, patch);
    // A patch below the neighbourhood size makes no primitive; its points stay free and the next
    // seed is drawn.
    if (std::ssize(patch) < run._ParamSizeOfNeighborhood) continue;
    auto& primitive = run._Primitives.Insert(std::make_unique<FreeFormPrimitive>());
    SetContent(run, primitive, patch);
  }
}
