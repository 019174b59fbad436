/*
 * Gathers regions round a seed, ring by ring over edge neighbours whose normals stay near a
 * reference. The front holds the triangles added last, and the reference is renewed from the mean
 * of the region only in early rings. One function stops after a given number of rings and compares
 * sizes too; the other runs until no triangle joins.
 */
#include "patch_growing/sphere_start.h"

Rings GetRingsAroundTriangle(ExpansionRun& run, int seed, int nbRings) {
  // By the coarse rule for normals only what lies beyond an edge is passed over.
  const double largestTurn = run._NormalRule == NormalRule::OfTriangles ? 60 : 20;  // degrees
  const double seedSize = GetShape(run, seed).size;
  VRKMathVector reference = GetShape(run, seed).normal;
  Rings rings;
  NumberSet region;
  region.Add(seed);
  const auto isLike = [&](int t) {
    const TriangleShape shape = GetShape(run, t);
    return shape.normal.AngleTo(reference) <= largestTurn && HasSimilarSize(shape.size, seedSize);
  };
  std::vector<int> front{seed};
  for (int ring = 1; ring <= nbRings && !front.empty() && !rings.touchesDeactivated; ++ring) {
    // Counts the seed as a ring, and also a ring that stays empty: a seed without like neighbours
    // gives 2.
    rings.count = ring + 1;
    if (ring == 2) reference = GetMeanNormal(run, region.GetNumbers());
    std::vector<int> next;
    for (const int from : front)
      for (const int t : run._Mesh.GetTriangleNeighbors(from)) {
        if (t == 0) continue;
        // The current ring is still completed; only the next one is not begun.
        if (run.IsDeactivated(t))
          rings.touchesDeactivated = true;
        else if (!region.Contains(t) && isLike(t) && region.Add(t))
          next.push_back(t);
      }
    front = std::move(next);
  }
  // Takes in triangles that share just a vertex. The loop runs over a copy because the region
  // grows meanwhile, so added ones do not spread further.
  if (run._NormalRule == NormalRule::OfTriangles || run._NearDeactivatedZone)
    for (const int from : VRKRawCollint(region.GetNumbers()))
      for (const int vertex : run._Mesh.GetTriangle(from))
        for (const int t : run._Mesh.GetFacetNeighborsOfVertex(vertex))
          if (!run.IsDeactivated(t) && !region.Contains(t) && isLike(t)) region.Add(t);
  rings.triangles = region.GetNumbers();
  return rings;
}

VRKRawCollint InitConeRegion(ExpansionRun& run, int seed) {
  constexpr double kLargestTurn = 20;  // degrees
  constexpr int kFrozen = 4;           // ring from which on the reference stays
  NumberSet region;
  region.Add(seed);
  VRKMathVector reference;
  std::vector<int> front{seed};
  for (int ring = 1; !front.empty(); ++ring) {
    // Ring 1 is judged by the seed alone, ring 3 by the mean of the seed and rings 1 and 2, which
    // then stays. Otherwise the reference could follow a bending face on and on.
    if (ring < kFrozen) reference = GetMeanNormal(run, region.GetNumbers());
    std::vector<int> next;
    for (const int from : front)
      for (const int t : run._Mesh.GetTriangleNeighbors(from))
        if (t != 0 && !run.IsDeactivated(t) && !region.Contains(t) &&
            GetShape(run, t).normal.AngleTo(reference) <= kLargestTurn && region.Add(t))
          next.push_back(t);
    front = std::move(next);
  }
  return region.GetNumbers();
}
