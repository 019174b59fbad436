#include "segments/patch_comparison.h"

#include "kernels/folded_angle.h"
#include "kernels/form_measure.h"
#include "mesh/facet_geometry.h"
#include "segments/patch_geometry.h"
#include "segments/patch_topology.h"
#include "system/parallel_collect.h"

namespace {

// Infinite for patches without triangles or without size.
double GetRatioOfMeans(const SegmentationRun& run, const VRKPolyGeometric2DPatch& p,
                       const VRKPolyGeometric2DPatch& q, double SegmentationRun::PatchSums::*sum) {
  const auto getMean = [&](const VRKPolyGeometric2DPatch& patch) {
    return run.GetSums(patch.GetId()).*sum / patch.GetNbElements();
  };
  if (p.GetNbElements() == 0 || q.GetNbElements() == 0) return VRKMathInfinite;
  const double ratio = GetSizeRatio(getMean(p), getMean(q));
  return std::isnan(ratio) ? VRKMathInfinite : ratio;
}

}  // namespace

double GetMedianRatio(const SegmentationRun& run, const VRKPolyGeometric2DPatch& p,
                      const VRKPolyGeometric2DPatch& q) {
  return GetRatioOfMeans(run, p, q, &SegmentationRun::PatchSums::medians);
}
double GetAreaRatio(const SegmentationRun& run, const VRKPolyGeometric2DPatch& p,
                    const VRKPolyGeometric2DPatch& q) {
  return GetRatioOfMeans(run, p, q, &SegmentationRun::PatchSums::area);
}

std::optional<FacetDistance> DistanceFacetToPatch(const SegmentationRun& run, int facet,
                                                  const VRKPolyGeometric2DPatch& patch) {
  const std::array<VRKMathPoint, 3> positions = run.mesh.GetTrianglePositions(facet);
  const FacetDistance distance{GetLargestDistance(patch._Form, positions),
                               GetDistance(patch._Form, VRKFacetCentroid(positions))};
  return std::isfinite(distance.ofVertices) ? std::optional(distance) : std::nullopt;
}

FacetDistance GetLargestDistances(const SegmentationRun& run, const VRKPolyGeometric2DPatch& patch) {
  const VRKRawCollint facets = patch.GetElements();
  const auto take = [](FacetDistance& largest, const FacetDistance& other) {
    largest.ofVertices = std::max(largest.ofVertices, other.ofVertices);
    largest.ofCentre = std::max(largest.ofCentre, other.ofCentre);
  };
  FacetDistance largest{0, 0};
  for (const FacetDistance& ofPart : VRKParallelByParts(1, facets.Size() + 1, 1024, [&](int first, int end) {
         FacetDistance found{0, 0};
         for (int i = first; i < end; ++i)
           if (const auto distance = DistanceFacetToPatch(run, facets[i], patch)) take(found, *distance);
         return found;
       }))
    take(largest, ofPart);
  return largest;
}

bool HaveCommonDirection(const VRKMathPlane& a, const VRKMathPlane& b, double degrees) {
  return FoldedAngle(a.GetFirstDirection(), b.GetFirstDirection()) < degrees ||
         FoldedAngle(a.GetSecondDirection(), b.GetSecondDirection()) < degrees;
}

bool HasSameInertialFrame(const SegmentationRun& run, const VRKPolyGeometric2DPatch& p,
                          const VRKPolyGeometric2DPatch& q, double degrees) {
  const auto a = GetMeanPlane(run.mesh, p.GetElements(), {}), b = GetMeanPlane(run.mesh, q.GetElements(), {});
  return a && b && HaveCommonDirection(*a, *b, degrees);
}

bool AreSmoothlyJoined(const SegmentationRun& run, int p, int q, double degrees) {
  const std::vector<FacingFacets> pairs = ComputeNeighboorOfTwoPatchs(run, p, q);
  return !pairs.empty() && std::all_of(pairs.begin(), pairs.end(), [&](const FacingFacets& pair) {
    return FoldedAngle(run._FacetNormals[pair.ofP], run._FacetNormals[pair.ofQ]) < degrees;
  });
}
