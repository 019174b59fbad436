#include "kernels/folded_angle.h"
#include "segmentation_steps/steps.h"
#include "segments/patch_comparison.h"
#include "segments/patch_geometry.h"
#include "segments/patch_topology.h"
#include "segments/surface_on_form.h"
#include "system/number_set.h"

namespace {

// Of all sides that two patches share.
double GetCommonLength(const SegmentationRun& run, int p, int q) {
  double length = 0;
  ForFacingFacets(run, p, q, [&](const FacingFacets& facing) {
    VRKRawCollint common;
    for (const int corner : run.mesh.GetTriangle(facing.ofP))
      if (std::ranges::count(run.mesh.GetTriangle(facing.ofQ), corner) > 0) common.Append(corner);
    if (common.Size() == 2)
      length += run.mesh.GetVertexPosition(common[1]).DistanceTo(run.mesh.GetVertexPosition(common[2]));
    return true;
  });
  return length;
}

// Of each patch, by its number; 0 stands for none.
std::vector<double> GetLongestEdges(const SegmentationRun& run) {
  const VRKRawCollint patches = run.segments.GetPartition().GetSubSets();
  std::vector<double> longest(patches.Size() > 0 ? *std::ranges::max_element(patches) + 1 : 1);
  for (const int facet : run.mesh.GetTriangleIterator()) {
    const auto [a, b, c] = run.mesh.GetTrianglePositions(facet);
    double& known = longest[run.segments.GetElementPatch(facet)];
    known = std::max({known, a.DistanceTo(b), b.DistanceTo(c), c.DistanceTo(a)});
  }
  return longest;
}

// Those that lean on a flat side as the next one round a circle does.
VRKRawCollint GetNextSides(const SegmentationRun& run, int side) {
  constexpr double kLeast = 5, kMost = 31;  // degrees; sides are 30 apart on twelve
  constexpr double kAlike = 1.1;  // ratio of the areas, which the chamfers beside the sides do not have
  const VRKPolyGeometric2DPatch& patch = *run.segments.GetPatch(side);
  VRKRawCollint next;
  for (const int id : run.segments.GetPatchNeighbors(side)) {
    const VRKPolyGeometric2DPatch& other = *run.segments.GetPatch(id);
    if (!other.IsFlat()) continue;
    const double turn = FoldedAngle(GetAxis(patch._Form), GetAxis(other._Form));
    if (turn > kLeast && turn < kMost &&
        GetSizeRatio(EstimateAreaOfPatch(run, patch), EstimateAreaOfPatch(run, other)) < kAlike)
      next.Append(id);
  }
  return next;
}

// The strips that run beside a flat one along nearly all of its longest edge, as on a pipe that was cut to
// fit another: its corners stand evenly along the cut, and strips are triangles of any width.
VRKRawCollint GetStripsBeside(const SegmentationRun& run, int strip, std::span<const double> longestEdges) {
  constexpr double kMostOfEdge = 0.8;
  VRKRawCollint next;
  for (const int id : run.segments.GetPatchNeighbors(strip))
    if (run.segments.GetPatch(id)->IsFlat() &&
        GetCommonLength(run, strip, id) >= kMostOfEdge * std::max(longestEdges[strip], longestEdges[id]))
      next.Append(id);
  return next;
}

// From one side round to the same again; empty where it does not close, branches, or has been before.
template <class GetNext>
VRKRawCollint FollowRing(int start, VRKNumberSet& isMet, GetNext&& getNext) {
  VRKRawCollint ring;
  for (int side = start, before = 0; side != start || ring.Size() == 0;) {
    const VRKRawCollint next = getNext(side);
    if (next.Size() != 2 || !isMet.Insert(side)) return {};
    ring.Append(side);
    const int last = side;
    side = next[1] == before ? next[2] : next[1];
    before = last;
  }
  return ring;
}

VRKRawCollint GetFacetsOf(const SegmentationRun& run, const VRKRawCollint& patches) {
  VRKRawCollint facets;
  for (const int id : patches) facets.Append(run.segments.GetPatch(id)->GetElements());
  return facets;
}

// The corners of a hexagon bar with chamfered edges stand on a cylinder, too, but its sides are flat: where
// one that was cut all round is faceted, most strips are single triangles or twisted.
bool AreCutByRound(const SegmentationRun& run, const VRKRawCollint& ring, double rounding) {
  const auto nbCut = std::ranges::count_if(ring, [&](int strip) {
    const VRKRawCollint facets = run.segments.GetPatch(strip)->GetElements();
    return facets.Size() == 1 || GetUnevenness(run, facets) > rounding;
  });
  return 2 * nbCut > ring.Size();
}

// Rings of flat patches become one each where findForm(ring) names a form.
template <class GetNext, class FindForm>
void JoinRings(SegmentationRun& run, GetNext&& getNext, FindForm&& findForm) {
  constexpr int kFewest = 12;
  VRKNumberSet isMet;
  for (const int id : run.segments.GetPartition().GetSubSets()) {
    if (isMet.Contains(id) || !run.segments.IsPatchRegistred(id) || !run.segments.GetPatch(id)->IsFlat())
      continue;
    const VRKRawCollint ring = FollowRing(id, isMet, getNext);
    if (ring.Size() < kFewest) continue;
    const CanonicForm form = findForm(ring);
    if (IsNothing(form)) continue;
    const int whole = run.segments.AddPatchOfForm(form).GetId();
    for (const int side : ring) run.segments.AbsorbPatch(whole, side);
  }
}

}  // namespace

void JoinRingsOfPlanes(SegmentationRun& run) {
  if (!run.options._ForceComputeSag) return;
  JoinRings(
      run, [&](int side) { return GetNextSides(run, side); },
      [&](const VRKRawCollint& ring) {
        const CanonicForm form = RecogniseForm(run, GetFacetsOf(run, ring));
        return Is<CylinderValues>(form) || Is<TruncatedCone>(form) ? form : CanonicForm();
      });
}

void JoinRingsOfStrips(SegmentationRun& run) {
  if (!run.options._ForceComputeSag) return;
  const std::vector<double> longestEdges = GetLongestEdges(run);
  JoinRings(
      run, [&](int strip) { return GetStripsBeside(run, strip, longestEdges); },
      [&](const VRKRawCollint& ring) {
        const VRKRawCollint facets = GetFacetsOf(run, ring);
        const double rounding = run.GetRounding(facets);
        if (!AreCutByRound(run, ring, rounding)) return CanonicForm();
        const CanonicForm form = RecogniseForm(run, facets);
        const bool isRound = Is<CylinderValues>(form) && HasCornersOnForm(run.data, facets, form, rounding);
        return isRound ? form : CanonicForm();
      });
}
