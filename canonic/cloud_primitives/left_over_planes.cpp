/*
 * Makes small planes of points that no primitive owns. Candidate seeds come from places whose
 * whole neighbourhood is free, a patch grows from each over the neighbour graph, and a patch that
 * is large enough becomes a plane marked as left over and linked to the planes around it. The
 * taken marks and the owners in _PrimitivesInv together keep a point from entering two patches.
 */
#include <algorithm>

#include "cloud_primitives/region_fits.h"
#include "cloud_primitives/step_timer.h"
#include "cloud_primitives/version1_steps.h"

namespace {

// Free points among free points.
std::vector<int> CollectCandidates(const CloudDetection& run) {
  constexpr double kEnough = 0.75;
  // Cut to a whole number: with a neighbourhood size of 10, a point needs at least 7 neighbours to
  // count.
  const int fewest = static_cast<int>(kEnough * run._ParamSizeOfNeighborhood);
  const auto isOwned = [&](int point) { return run._PrimitivesInv[point] != nullptr; };
  std::vector<int> candidates;
  std::vector<char> isTaken(run._Points.size());
  for (int point = 0; point < run.NbOfVertices(); ++point) {
    const auto nearest = run._Graph->GetFormerNeighbors(point);
    if (isOwned(point) || isTaken[point] || std::ssize(nearest) < fewest ||
        std::any_of(nearest.begin(), nearest.end(), isOwned))
      continue;
    for (const int neighbor : nearest) {
      if (isTaken[neighbor]) continue;
      // Keeps the list free of duplicates, and spares a point that is already a candidate its own
      // test above.
      isTaken[neighbor] = true;
      candidates.push_back(neighbor);
    }
  }
  return candidates;
}

// Free points connected to the seed whose normals turn little from the seed's.
std::vector<int> GrowPatch(const CloudDetection& run, int seed, std::vector<char>& isTaken) {
  constexpr double kLargestAngle = 30;
  std::vector<int> patch{seed};
  isTaken[seed] = true;
  // Goes by index because the patch grows during the loop, which would invalidate iterators.
  // Normals are compared with the seed's, not with the last point's, so a gentle bend cannot add
  // up along the way.
  for (std::size_t next = 0; next < patch.size(); ++next) {
    for (const int neighbor : run._Graph->GetFormerNeighbors(patch[next])) {
      if (run._PrimitivesInv[neighbor] || isTaken[neighbor] ||
          run._Normals[seed].AngleTo(run._Normals[neighbor]) > kLargestAngle)
        continue;
      isTaken[neighbor] = true;
      patch.push_back(neighbor);
    }
  }
  return patch;
}

std::vector<AbstractPrimitive*> FindPlanesAround(const CloudDetection& run, std::span<const int> points) {
  AbstractPrimitive::Set planes;
  for (const int point : points)
    for (const int neighbor : run._Graph->GetFormerNeighbors(point))
      if (auto* plane = As<PlanePrimitive>(run._PrimitivesInv[neighbor])) planes.insert(plane);
  return {planes.begin(), planes.end()};
}

}  // namespace

void SegmentationOfUnusedPoints(CloudDetection& run) {
  constexpr std::size_t kMostCandidates = 50000;
  const std::vector<int> candidates = CollectCandidates(run);
  // Beyond 50000 candidates no plane is made at all; exactly 50000 are still worked through.
  if (candidates.size() > kMostCandidates) return;
  const StepTimer timer("SegmentationOfUnusedPoints : ");
  std::vector<char> isTaken(run._Points.size());
  for (const int seed : candidates) {
    if (isTaken[seed]) continue;
    std::vector<int> patch = GrowPatch(run, seed, isTaken);
    if (std::ssize(patch) < run._ParamSizeOfNeighborhood) {
      // Gives the points back, so that a later seed with another normal can still gather them into
      // a larger patch.
      for (const int point : patch) isTaken[point] = false;
      continue;
    }
    auto& plane = run._Primitives.Insert(std::make_unique<PlanePrimitive>());
    plane._IsLeftOver = true;
    // The fit must come before SetContent, as the patch is moved away there; afterwards the points
    // are read from the plane's content.
    FitLeastSquarePlaneGeneral(GetPositions(run, patch), plane._Plane);
    SetContent(run, plane, std::move(patch));
    for (AbstractPrimitive* neighbor : FindPlanesAround(run, plane._Content)) Link(plane, *neighbor);
  }
}
