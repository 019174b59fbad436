/*
 * Judges whether two patches have triangles of like size, extend in the same directions and meet
 * without a crease. Sizes are the run's sums for a patch divided by its number of triangles;
 * directions need a plane fitted to all triangles, and the joint a walk along the common border.
 * The run is only read.
 */
#include "segments/patch_comparison.h"

#include "kernels/folded_angle.h"
#include "segments/patch_geometry.h"
#include "segments/patch_topology.h"

namespace {

// Infinite for patches without triangles or without size.
double GetRatioOfMeans(const SegmentationRun& run, const VRKPolyGeometric2DPatch& p,
                       const VRKPolyGeometric2DPatch& q, double SegmentationRun::PatchSums::*sum) {
  const auto getMean = [&](const VRKPolyGeometric2DPatch& patch) {
    return run.GetSums(patch.GetId()).*sum / patch.GetNbElements();
  };
  if (p.GetNbElements() == 0 || q.GetNbElements() == 0) return VRKMathInfinite;
  const double ratio = GetSizeRatio(getMean(p), getMean(q));
  // Two means of 0 give 0 / 0, which is not a number; a single mean of 0 already divides to
  // infinity. Means of 2 and 10 give 5 in either order.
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

// First goes with first and second with second, never crosswise; one agreeing pair is enough.
bool HaveCommonDirection(const VRKMathPlane& a, const VRKMathPlane& b, double degrees) {
  return FoldedAngle(a.GetFirstDirection(), b.GetFirstDirection()) < degrees ||
         FoldedAngle(a.GetSecondDirection(), b.GetSecondDirection()) < degrees;
}

bool HasSameInertialFrame(const SegmentationRun& run, const VRKPolyGeometric2DPatch& p,
                          const VRKPolyGeometric2DPatch& q, double degrees) {
  const auto a = GetMeanPlane(run.mesh, p.GetElements(), {}), b = GetMeanPlane(run.mesh, q.GetElements(), {});
  return a && b && HaveCommonDirection(*a, *b, degrees);
}

Joint GetJoint(const SegmentationRun& run, int p, int q, double degrees) {
  Joint joint = Joint::Apart;
  // Each pair overwrites the joint, and the answer is true only while it is smooth, so that one
  // crease decides for the whole border. Apart is left when no triangles face each other.
  ForFacingFacets(run, p, q, [&](const FacingFacets& pair) {
    const double turn = FoldedAngle(run._FacetNormals[pair.ofP], run._FacetNormals[pair.ofQ]);
    joint = turn < degrees ? Joint::Smooth : Joint::Creased;
    return joint == Joint::Smooth;
  });
  return joint;
}
