#pragma once

#include <optional>

#include "segmentation_seeds/band_finder.h"

// How deep the middle of an edge between two vertices of a row lies inside the round. Its length tells: a
// circle that was fitted to few vertices may pass it anywhere.
double GetDepthOfEdge(const VRKIPolySurface& mesh, const VRKPolyCircleChain& circle, int a, int b);

// What all ways of growing a band share: steps along straight runs of edges, from one seed plane to the next,
// and trials of a further vertex on a circle. A seed plane is seen by its outline alone, whose corners go
// counter-clockwise.
class VRKPolyBandGrowingStrategy : public VRKPolyPatchFinder {
 public:
  VRKPolyBandGrowingStrategy(VRKPolyBandFinder& finder, const VRKPolyCanonicTolerances& tolerances,
                             VRKPolySegmentManager& segments)
      : VRKPolyPatchFinder(tolerances, segments), m_Finder(finder), m_Surface(*m_Data.GetSurface()) {}

 protected:
  // The edge that crosses the band where it ends at present.
  struct Rung {
    int second, first;  // vertices on the second and on the first circle
  };

  // Corner i of an outline, counted cyclically from 1.
  static int GetCorner(const VRKRawCollint& outline, int i) { return outline[(i - 1) % outline.Size() + 1]; }
  static int GetThirdVertex(const VRKRawCollint& triangle, const Rung& rung);  // 0 = none
  // The side of a quadrangle that faces the rung; zeros when the rung is no side of it.
  static Rung GetOppositeSide(const VRKRawCollint& quadrangle, const Rung& rung);

  VRKMathPoint GetPosition(int vertex) const { return m_Surface.GetVertexPosition(vertex); }
  double GetLength(int a, int b) const { return GetPosition(a).DistanceTo(GetPosition(b)); }
  // The end of the straight run of edges that starts with the one from a vertex through another.
  int ExtendStraight(int start, int through) const {
    return m_Finder.GetStraightRuns().GetEnd(start, through);
  }
  // The seed plane on the other side, not yet in a band; null without one.
  const VRKPolyPlanePatch* FindSeedAcrossEdge(const VRKPolyPlanePatch& seed, const Rung& rung) const;

  // Fits the circle; true when every vertex and edge middle lies near enough, and for fewer than three
  // vertices.
  bool IsCircle(VRKPolyCircleChain& chain) const;
  // For a side whose vertices are not tested one by one: it is tested whenever it has doubled, so that a band
  // that must fail does not grow far.
  bool MayBeCircle(const VRKPolyCircleChain& chain) const;
  // Of the edge to a further vertex and the last ones before it, one is the side of a flat and the others
  // those of strips, of which some may be narrow, as where a cut ends. By symmetry, too, a flat and the
  // strips on both sides of it have their corners on one circle.
  bool MeetsFlat(const VRKPolyCircleChain& chain, int vertex) const;
  // The chain with a further vertex. It keeps its circle when the vertex lies on that, and is fitted anew
  // when not. None when that fails.
  std::optional<VRKPolyCircleChain> TryAddVertex(const VRKPolyCircleChain& chain, int vertex) const;

  VRKPolyBandFinder& m_Finder;
  const VRKIPolySurface& m_Surface;
};
