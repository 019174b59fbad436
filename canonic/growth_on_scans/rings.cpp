/*
 * Grows and judges regions triangle by triangle across shared edges, by likeness of size and by
 * the turn of the normals. Growth goes in rings: a front holds what the last ring added, and its
 * neighbours that pass the tests form the next one. The region set refuses what it already holds,
 * so the loops end when a ring adds nothing. Reference normals are averaged over the first rings
 * and then stay, which keeps a region from following a slow bend without end.
 */
#include "growth_on_scans/rings.h"

#include "growth/triangle_shape.h"
#include "mesh_tools/triangle_walk.h"

// The size is held against the mean first. Then the first neighbour found in the region decides,
// and later ones are not looked at; without such a neighbour the triangle goes on.
Beside Judge(ExpansionRun& run, const OrderedNumbers& region, int triangle, double meanSize) {
  constexpr double kSharpEdge = 60;  // degrees
  const TriangleShape shape = GetShape(run, triangle);
  if (!HasSimilarSize(shape.size, meanSize)) return Beside::HasOtherSize;
  for (const int t : VRKTrianglesBeside(run._Mesh, triangle)) {
    if (!region.Contains(t)) continue;
    const TriangleShape neighbour = GetShape(run, t);
    if (!HasSimilarSize(shape.size, neighbour.size)) return Beside::HasOtherSize;
    return shape.normal.AngleTo(neighbour.normal) > kSharpEdge ? Beside::TurnsAway : Beside::GoesOn;
  }
  return Beside::GoesOn;
}

double GetMeanSize(ExpansionRun& run, const VRKRawCollint& triangles) {
  // The divisor is at least 1, so an empty list causes no division by zero.
  return AddUp(run, triangles).size / std::max(1, triangles.Size());
}

VRKRawCollint GetFront(ExpansionRun& run, const OrderedNumbers& region) {
  const double meanSize = GetMeanSize(run, region.GetNumbers());
  OrderedNumbers front;
  std::vector<std::pair<double, int>> byLikeness;
  for (const int t : region)
    for (const int neighbour : VRKTrianglesBeside(run._Mesh, t)) {
      // The set takes in a neighbour even if its size is refused below, so one that touches the
      // region twice is measured once.
      if (region.Contains(neighbour) || !front.Add(neighbour)) continue;
      const double likeness = GetSimilarity(GetShape(run, neighbour).size, meanSize);
      if (likeness > 0) byLikeness.emplace_back(likeness, neighbour);
    }
  // Most alike first; equal ones keep the order in which they were found.
  std::stable_sort(byLikeness.begin(), byLikeness.end(),
                   [](const auto& a, const auto& b) { return a.first > b.first; });
  VRKRawCollint sorted;
  for (const auto& [likeness, triangle] : byLikeness) sorted.Append(triangle);
  return sorted;
}

Rings GetRingsAroundTriangle(ExpansionRun& run, int seed, int nbRings) {
  // By the coarse rule for normals only what lies beyond an edge is passed over.
  const double largestTurn = run._NormalRule == NormalRule::OfTriangles ? 60 : 20;  // degrees
  const double seedSize = GetShape(run, seed).size;
  VRKMathVector reference = GetShape(run, seed).normal;
  Rings rings;
  OrderedNumbers region;
  region.Add(seed);
  const auto isLike = [&](int t) {
    const TriangleShape shape = GetShape(run, t);
    return shape.normal.AngleTo(reference) <= largestTurn && HasSimilarSize(shape.size, seedSize);
  };
  std::vector<int> front{seed};
  for (int ring = 1; ring <= nbRings && !front.empty() && !rings.touchesDeactivated; ++ring) {
    // The seed counts as a ring of its own: a growth that enters its second round gives 3.
    rings.count = ring + 1;
    // The first ring is held against the seed alone, the later ones against the mean of seed and
    // first ring. The lambda sees the change, as it captures by reference.
    if (ring == 2) reference = GetMeanNormal(run, region.GetNumbers());
    std::vector<int> next;
    for (const int from : front)
      for (const int t : VRKTrianglesBeside(run._Mesh, from)) {
        // The flag ends the growth only after the current ring is complete.
        if (run.IsDeactivated(t))
          rings.touchesDeactivated = true;
        else if (!region.Contains(t) && isLike(t) && region.Add(t))
          next.push_back(t);
      }
    front = std::move(next);
  }
  // One more pass takes in triangles that touch the region at a mere vertex. It walks a copy,
  // because the region grows meanwhile.
  if (run._NormalRule == NormalRule::OfTriangles)
    for (const int from : VRKRawCollint(region.GetNumbers()))
      for (const int vertex : run._Mesh.GetTriangle(from))
        for (const int t : run._Mesh.GetFacetNeighborsOfVertex(vertex))
          if (!run.IsDeactivated(t) && !region.Contains(t) && isLike(t)) region.Add(t);
  rings.triangles = region.GetNumbers();
  return rings;
}

// Counts the steps from the start to the nearest border triangle: a direct neighbour gives 1. If
// none is reached, the result is the number of rings that added something, 0 for a lone triangle.
// The start itself is not tested against the border.
int EstimateNRings(const VRKIPolyMesh& mesh, int start, const OrderedNumbers& border) {
  OrderedNumbers seen;
  seen.Add(start);
  for (int ring = 1, place = 1;; ++ring) {
    // The set keeps the order of adding and so serves as the queue; the end is fixed here, before
    // the next ring is appended.
    const int end = seen.GetSize();
    bool isReached = false;
    for (; place <= end; ++place)
      for (const int t : VRKTrianglesBeside(mesh, seen.GetNumbers()[place]))
        if (seen.Add(t)) isReached = isReached || border.Contains(t);
    if (isReached) return ring;
    if (seen.GetSize() == end) return ring - 1;
  }
}

VRKRawCollint InitConeRegion(ExpansionRun& run, int seed) {
  constexpr double kLargestTurn = 20;  // degrees
  constexpr int kFrozen = 4;           // ring from which on the reference stays
  OrderedNumbers region;
  region.Add(seed);
  VRKMathVector reference;
  std::vector<int> front{seed};
  for (int ring = 1; !front.empty(); ++ring) {
    // Ring 1 is held against the seed's normal, rings 2 and 3 against the mean of all so far. From
    // ring 4 on the mean of ring 3 stays.
    if (ring < kFrozen) reference = GetMeanNormal(run, region.GetNumbers());
    std::vector<int> next;
    for (const int from : front)
      for (const int t : VRKTrianglesBeside(run._Mesh, from))
        if (!run.IsDeactivated(t) && !region.Contains(t) &&
            GetShape(run, t).normal.AngleTo(reference) <= kLargestTurn && region.Add(t))
          next.push_back(t);
    front = std::move(next);
  }
  return region.GetNumbers();
}
